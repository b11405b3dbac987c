/** Refusals when somebody signs in. */
export const userRefusals = {
  signed_out: {
    status: 401,
    en: 'You are signed out. Log in again.',
    ur: 'آپ لاگ آؤٹ ہو چکے ہیں۔ دوبارہ لاگ اِن کریں۔',
  },
  bad_credentials: {
    status: 401,
    en: 'The mobile number, password or PIN is not right.',
    ur: 'موبائل نمبر، پاس ورڈ یا پن درست نہیں۔',
  },
  slow_down: {
    status: 429,
    en: 'Too many tries. Wait {{minutes}} min, then try again.',
    ur: 'بار بار کوشش کی گئی۔ {{minutes}} منٹ رک کر دوبارہ کوشش کریں۔',
  },
  account_off: {
    status: 403,
    en: 'This account is switched off. Ask the shop owner.',
    ur: 'یہ اکاؤنٹ بند ہے۔ دکان کے مالک سے پوچھیں۔',
  },
  business_closed: {
    status: 403,
    en: "This shop's account is closed. Contact the software provider.",
    ur: 'اس دکان کا اکاؤنٹ بند ہے۔ سافٹ ویئر والے سے رابطہ کریں۔',
  },
  outside_hours: {
    status: 403,
    en: 'Staff can log in only from {{from}} to {{to}}. Ask the shop owner.',
    ur: 'عملہ صرف {{from}} سے {{to}} تک لاگ اِن کر سکتا ہے۔ دکان کے مالک سے پوچھیں۔',
  },
  device_waiting: {
    status: 403,
    en: 'This phone or computer waits for the shop owner. Ask them to allow it, then log in again.',
    ur: 'یہ موبائل یا کمپیوٹر دکان کے مالک کی اجازت کے انتظار میں ہے۔ ان سے اجازت لیں، پھر دوبارہ لاگ اِن کریں۔',
  },
  device_refused: {
    status: 403,
    en: 'The shop owner has not allowed this phone or computer.',
    ur: 'دکان کے مالک نے اس موبائل یا کمپیوٹر کی اجازت نہیں دی۔',
  },
  no_such_owner: {
    status: 404,
    en: 'No shop owner logs in with {{phone}}.',
    ur: '{{phone}} سے کوئی مالک لاگ اِن نہیں کرتا۔',
  },
  pin_elsewhere: {
    status: 403,
    en: 'Nobody has logged in with this number on this device yet. Log in with the password once; then the PIN works here too.',
    ur: 'اس ڈیوائس پر اس نمبر سے ابھی کسی نے لاگ اِن نہیں کیا۔ ایک بار پاس ورڈ سے لاگ اِن کریں، پھر یہاں پن بھی چلے گا۔',
  },
  password_first: {
    status: 403,
    en: 'The password was changed. Log in once with the new password on this device; then the PIN works again.',
    ur: 'پاس ورڈ بدل چکا ہے۔ اس ڈیوائس پر ایک بار نئے پاس ورڈ سے لاگ اِن کریں، پھر پن دوبارہ چلے گا۔',
  },
  fingerprint_off: {
    status: 403,
    en: 'Fingerprint login is off for you. The shop owner can switch it on in Settings.',
    ur: 'آپ کے لیے فنگر پرنٹ لاگ اِن بند ہے۔ دکان کا مالک اسے دکان کی ترتیبات سے چالو کر سکتا ہے۔',
  },
  fingerprint_unknown: {
    status: 403,
    en: 'This fingerprint login is no longer good. Log in with your password, then turn it on again.',
    ur: 'یہ فنگر پرنٹ لاگ اِن اب کارآمد نہیں۔ پاس ورڈ سے لاگ اِن کریں، پھر اسے دوبارہ چالو کریں۔',
  },
  fingerprint_unconfirmed: {
    status: 422,
    en: 'Fingerprint was not confirmed. Try again.',
    ur: 'فنگر پرنٹ کی تصدیق نہیں ہوئی۔ دوبارہ کوشش کریں۔',
  },
  link_over: {
    status: 403,
    en: 'This link is no longer good. Open the paper in the app again.',
    ur: 'یہ لنک اب کارآمد نہیں۔ ایپ سے کاغذ دوبارہ کھولیں۔',
  },
  phone_taken: {
    status: 409,
    en: 'This number already has an account. Log in.',
    ur: 'اس نمبر کا اکاؤنٹ پہلے سے ہے۔ لاگ اِن کریں۔',
  },
  staff_phone_taken: {
    status: 409,
    en: 'Somebody already logs in with this number. Use another one.',
    ur: 'اس نمبر سے کوئی پہلے ہی لاگ اِن کرتا ہے۔ دوسرا نمبر لکھیں۔',
  },
  staff_disabled: {
    status: 409,
    en: '{{name}} is in your list already, and disabled. Open him there and press "Enable".',
    ur: '{{name}} پہلے سے آپ کی فہرست میں ہے، مگر بند ہے۔ اسے وہاں کھول کر "چالو کریں" دبائیں۔',
  },
  owner_unchangeable: {
    status: 403,
    en: "An owner's account can't be changed here. Change your own password under More.",
    ur: 'مالک کا اکاؤنٹ یہاں سے نہیں بدلتا۔ اپنا پاس ورڈ "مزید" میں بدلیں۔',
  },
  one_staff_change: {
    status: 422,
    en: 'Change one thing at a time: the role, the password, or whether the user may log in.',
    ur: 'ایک وقت میں ایک چیز بدلیں: عہدہ، پاس ورڈ، یا لاگ اِن کی اجازت۔',
  },
  no_owner_address: {
    status: 409,
    en: "Save the owner's WhatsApp number first, or an email with the night report by email ticked.",
    ur: 'پہلے مالک کا واٹس ایپ نمبر محفوظ کریں، یا ای میل لکھ کر رات کی رپورٹ کے لیے ای میل پر نشان لگائیں۔',
  },
  own_sign_in: {
    status: 409,
    en: 'This is the device in your hand. Use Log out to leave it.',
    ur: 'یہ وہی ڈیوائس ہے جو آپ چلا رہے ہیں۔ اس سے نکلنے کے لیے لاگ آؤٹ کریں۔',
  },
  signup_closed: {
    status: 403,
    en: 'New shop accounts are made by the software provider. Contact them.',
    ur: 'دکان کا نیا اکاؤنٹ سافٹ ویئر والا بناتا ہے۔ ان سے رابطہ کریں۔',
  },
  otp_required: {
    status: 403,
    en: 'Confirm your mobile number with a code first.',
    ur: 'پہلے کوڈ سے اپنے موبائل نمبر کی تصدیق کریں۔',
  },
  code_wrong: { status: 422, en: 'This code is not right.', ur: 'یہ کوڈ درست نہیں۔' },
  code_over: {
    status: 422,
    en: 'This code is no longer good. Send a new one.',
    ur: 'یہ کوڈ اب کارآمد نہیں۔ نیا کوڈ بھیجیں۔',
  },
  code_not_sent: {
    status: 409,
    en: 'The code could not be sent. Try again in a moment.',
    ur: 'کوڈ نہیں بھیجا جا سکا۔ تھوڑی دیر بعد دوبارہ کوشش کریں۔',
  },
} as const
