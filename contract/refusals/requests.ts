/** Refusals that any request can get. */
export const requestRefusals = {
  validation: { status: 422, en: '{{problem}}', ur: '{{problem_ur}}' },
  not_found: {
    status: 404,
    en: 'This record was not found in this shop.',
    ur: 'یہ ریکارڈ اس دکان میں نہیں ملا۔',
  },
  forbidden: {
    status: 403,
    en: 'Your role may not do this. Ask the owner.',
    ur: 'آپ کو اس کام کی اجازت نہیں۔ مالک سے کہیں۔',
  },
  older_screen: {
    status: 409,
    en: 'There is a new version. Open it to go on: a bill that you have begun stays.',
    ur: 'نیا ورژن آ گیا ہے۔ آگے بڑھنے کے لیے اسے کھولیں: شروع کیا ہوا بل ویسے ہی رہے گا۔',
  },
  no_shop: { status: 403, en: 'Choose a shop first.', ur: 'پہلے دکان چنیں۔' },
  too_many_requests: {
    status: 429,
    en: 'Too many requests at once. Wait a moment and try again.',
    ur: 'ایک ساتھ بہت سارے کام آ گئے۔ ذرا رک کر دوبارہ کوشش کریں۔',
  },
  too_many_uploads: {
    status: 429,
    en: 'This shop has sent very many files within an hour. Try again in {{minutes}} min.',
    ur: 'اس دکان سے ایک گھنٹے میں بہت زیادہ فائلیں آ چکی ہیں۔ {{minutes}} منٹ بعد دوبارہ کوشش کریں۔',
  },
  too_large: { status: 413, en: 'This is too large to save.', ur: 'یہ محفوظ کرنے کے لیے بہت بڑا ہے۔' },
  in_progress: {
    status: 409,
    en: 'This entry is still being saved. Wait a moment.',
    ur: 'یہ اندراج ابھی محفوظ ہو رہا ہے۔ ذرا انتظار کریں۔',
  },
  key_reused: {
    status: 409,
    en: 'This was saved already, before you changed it. Look at what was saved, and correct it there.',
    ur: 'یہ آپ کی تبدیلی سے پہلے محفوظ ہو چکا ہے۔ جو محفوظ ہوا وہ دیکھیں، اور وہیں درست کریں۔',
  },
  saved_before: {
    status: 409,
    en: 'One like this was saved a moment ago. If it is the same entry, there is nothing left to do.',
    ur: 'ایسا ہی ایک اندراج ابھی محفوظ ہوا ہے۔ اگر یہ وہی ہے تو اب کچھ کرنے کی ضرورت نہیں۔',
  },

  conflict: {
    status: 409,
    en: 'Someone else saved the same thing at this moment. Look again, then try once more.',
    ur: 'کسی اور نے ابھی یہی چیز محفوظ کی ہے۔ دوبارہ دیکھ لیں، پھر کوشش کریں۔',
  },
  empty_file: { status: 422, en: 'This file is empty.', ur: 'یہ فائل خالی ہے۔' },
  no_file: { status: 422, en: 'Choose a file first.', ur: 'پہلے فائل چنیں۔' },
  no_picture: {
    status: 422,
    en: 'This file is not a picture that can be used. Choose a JPEG, PNG or WebP.',
    ur: 'یہ فائل قابلِ استعمال تصویر نہیں۔ JPEG، PNG یا WebP چنیں۔',
  },
  unreadable: {
    status: 400,
    en: 'The server could not read this request.',
    ur: 'سرور یہ درخواست نہیں پڑھ سکا۔',
  },
  unknown_address: {
    status: 404,
    en: 'The server does not know this address.',
    ur: 'سرور کو یہ پتہ معلوم نہیں۔',
  },
  // Devices keep their late writes until the server can save again.
  disk_full: {
    status: 507,
    en: "The disk of the shop's server is full, so nothing can be saved. Make room on it, then save again.",
    ur: 'دکان کے سرور کی ڈسک بھر گئی ہے، اس لیے کچھ محفوظ نہیں ہو سکتا۔ اس میں جگہ خالی کریں، پھر دوبارہ محفوظ کریں۔',
  },
  clock_behind: {
    status: 503,
    en: "The clock of the shop's server says {{now}}, but the last entry was saved on {{last}}. If its clock is wrong, set it right and save again. If it is right, the owner can say so with one tap when he saves something himself.",
    ur: 'دکان کے سرور کی گھڑی {{now}} بتا رہی ہے، جبکہ آخری اندراج {{last}} کو محفوظ ہوا تھا۔ گھڑی غلط ہو تو اسے ٹھیک کر کے دوبارہ محفوظ کریں۔ اگر گھڑی ٹھیک ہے تو مالک خود کچھ محفوظ کرے اور وہیں ایک ٹیپ سے بتا دے۔',
  },
  // Not a refusal, but an unexpected error of the server.
  fault: {
    status: 500,
    en: 'Something went wrong on the server (no. {{number}}). Try again in a moment.',
    ur: 'سرور میں کوئی خرابی آ گئی (نمبر {{number}})۔ تھوڑی دیر بعد دوبارہ کوشش کریں۔',
  },
} as const
