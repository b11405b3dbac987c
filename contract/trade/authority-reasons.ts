/** The system's own explanations why a bill was not filed with the tax authority. Bills store the English text. */
export const authorityReasons = {
  bad_token: {
    en: 'The token is wrong, has expired, or is for the other mode (sandbox or production).',
    roman:
      'Token ghalat hai, us ki muddat khatam ho chuki hai, ya woh doosre mode (sandbox ya production) ka hai.',
    ur: 'ٹوکن غلط ہے، اس کی مدت ختم ہو چکی ہے، یا یہ دوسرے موڈ (سینڈ باکس یا پروڈکشن) کا ہے۔',
  },
  unreachable: {
    en: 'FBR could not be reached.',
    roman: 'FBR se rabta nahi ho saka.',
    ur: 'ایف بی آر سے رابطہ نہیں ہو سکا۔',
  },
  unclear: {
    en: 'The bill was sent, but no clear answer came. Look for it in IRIS before you send it again, or it may be filed twice.',
    roman:
      'Bill bheja gaya magar saaf jawab nahi aaya. Dobara bhejne se pehle IRIS mein dekh lein, warna yeh do baar darj ho sakta hai.',
    ur: 'بل بھیجا گیا مگر واضح جواب نہیں آیا۔ دوبارہ بھیجنے سے پہلے IRIS میں دیکھ لیں، ورنہ یہ دو بار درج ہو سکتا ہے۔',
  },
  no_token: {
    en: 'The saved token can no longer be read. Enter it again in the settings.',
    roman: 'Mehfooz token ab parha nahi ja sakta. Dukaan ki settings mein dobara likhein.',
    ur: 'محفوظ ٹوکن اب پڑھا نہیں جا سکتا۔ دکان کی ترتیبات میں دوبارہ لکھیں۔',
  },
  other_mode: {
    en: 'This bill was made before the change between sandbox and production. Send it again if it is to go there.',
    roman:
      'Yeh bill sandbox aur production ki tabdeeli se pehle bana tha. Wahan bhejna ho to dobara bhejein.',
    ur: 'یہ بل سینڈ باکس اور پروڈکشن کی تبدیلی سے پہلے بنا تھا۔ وہاں بھیجنا ہو تو دوبارہ بھیجیں۔',
  },
}

/** Translates the stored explanation why a bill was not filed. The tax authority's own messages are returned unchanged. */
export const translateAuthorityReason = (storedText: string) =>
  Object.values(authorityReasons).find(({ en, ur }) => storedText === en || storedText === ur) ?? {
    en: storedText,
    roman: storedText,
    ur: storedText,
  }
