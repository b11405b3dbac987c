/**
 * Every refusal that the shop server can answer: its HTTP status and the sentence that users read, in English
 * (also shown on the Roman Urdu screens) and in Urdu. `{{name}}` is filled in when the refusal is made.
 *
 * Status below 500 always (`fault` aside): a 500 holds up every later write that waits on a phone. 401 means only "this
 * sign-in is over" or a wrong password or PIN; a missing right is 403, another shop's record 404.
 */
export const refusals = {
  // Any request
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
  no_shop: { status: 403, en: 'Choose a shop first.', ur: 'پہلے دکان چنیں۔' },
  too_many_requests: {
    status: 429,
    en: 'Too many requests at once. Wait a moment and try again.',
    ur: 'ایک ساتھ بہت سارے کام آ گئے۔ ذرا رک کر دوبارہ کوشش کریں۔',
  },
  too_large: { status: 413, en: 'This is too large to save.', ur: 'یہ محفوظ کرنے کے لیے بہت بڑا ہے۔' },
  in_progress: {
    status: 409,
    en: 'This entry is still being saved. Wait a moment.',
    ur: 'یہ اندراج ابھی محفوظ ہو رہا ہے۔ ذرا انتظار کریں۔',
  },
  key_reused: {
    status: 409,
    en: 'This form was already saved with other details. Open it again to make a new entry.',
    ur: 'یہ فارم دوسری تفصیل کے ساتھ پہلے ہی محفوظ ہو چکا ہے۔ نیا اندراج کرنے کے لیے اسے دوبارہ کھولیں۔',
  },

  conflict: {
    status: 409,
    en: 'Someone else saved the same thing at this moment. Look again, then try once more.',
    ur: 'کسی اور نے ابھی یہی چیز محفوظ کی ہے۔ دوبارہ دیکھ لیں، پھر کوشش کریں۔',
  },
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
  // The only one that is no refusal but our own failure.
  fault: {
    status: 500,
    en: 'Something went wrong on the server (no. {{number}}). Try again in a moment.',
    ur: 'سرور میں کوئی خرابی آ گئی (نمبر {{number}})۔ تھوڑی دیر بعد دوبارہ کوشش کریں۔',
  },

  // Signing in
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
    ur: 'اس دکان کا اکاؤنٹ بند ہے۔ سافٹ ویئر فراہم کنندہ سے رابطہ کریں۔',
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
  fingerprint_off: {
    status: 403,
    en: 'Fingerprint login is off for you. The shop owner can switch it on in Settings.',
    ur: 'آپ کے لیے فنگر پرنٹ لاگ اِن بند ہے۔ دکان کا مالک اسے ترتیبات سے چالو کر سکتا ہے۔',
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
  signup_closed: {
    status: 403,
    en: 'New shop accounts are made by the software provider. Contact them.',
    ur: 'دکان کا نیا اکاؤنٹ سافٹ ویئر فراہم کنندہ بناتا ہے۔ ان سے رابطہ کریں۔',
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

  // People and money
  party_phone_exists: {
    status: 409,
    en: 'This mobile number is already saved for {{name}}.',
    ur: 'یہ موبائل نمبر پہلے سے {{name}} کے نام پر محفوظ ہے۔',
  },
  party_balance_open: {
    status: 409,
    en: 'The khata of {{name}} is not clear. Settle it first, then delete.',
    ur: '{{name}} کا کھاتہ صاف نہیں۔ پہلے حساب برابر کریں، پھر ڈیلیٹ کریں۔',
  },
  already_voided: {
    status: 409,
    en: 'This entry was already deleted.',
    ur: 'یہ اندراج پہلے ہی ڈیلیٹ ہو چکا ہے۔',
  },
  nothing_left: {
    status: 422,
    en: 'Nothing is left to write on the khata: what was settled covers the total.',
    ur: 'کھاتے میں لکھنے کو کچھ نہیں بچا: ادا شدہ رقم کل رقم کے برابر یا زیادہ ہے۔',
  },
  lending_closed: {
    status: 409,
    en: 'Nothing of this len-den is open any more.',
    ur: 'اس لین دین میں اب کچھ باقی نہیں۔',
  },
  owes_nothing: {
    status: 409,
    en: '{{name}} owes you nothing right now.',
    ur: '{{name}} کی طرف ابھی آپ کا کچھ باقی نہیں۔',
  },
  no_phone: {
    status: 409,
    en: 'No mobile number is saved for {{name}}. Add it first.',
    ur: '{{name}} کا موبائل نمبر محفوظ نہیں۔ پہلے نمبر لکھیں۔',
  },
  main_account: {
    status: 409,
    en: 'The main cash account cannot be deleted.',
    ur: 'دکان کا اصل گلہ ڈیلیٹ نہیں ہو سکتا۔',
  },
  account_holds_money: {
    status: 409,
    en: '{{name}} is not at zero. Move its money to another account first, then delete it.',
    ur: '{{name}} کا بیلنس صفر نہیں۔ پہلے اس کی رقم دوسرے اکاؤنٹ میں ٹرانسفر کریں، پھر ڈیلیٹ کریں۔',
  },
  same_account: {
    status: 422,
    en: 'Choose two different accounts.',
    ur: 'دو الگ اکاؤنٹ چنیں۔',
  },
  built_in_category: {
    status: 409,
    en: 'Built-in categories cannot be changed.',
    ur: 'پہلے سے موجود قسمیں تبدیل نہیں ہو سکتیں۔',
  },
  category_in_use: {
    status: 409,
    en: 'Expenses stand under {{name}}. Rename it instead of deleting it.',
    ur: '{{name}} میں خرچے لکھے ہوئے ہیں۔ ڈیلیٹ کرنے کے بجائے نام بدل لیں۔',
  },
  day_closed: { status: 409, en: 'Today was already closed.', ur: 'آج کا دن پہلے ہی بند ہو چکا ہے۔' },

  // Brands, models, sizes and colours
  built_in_name: {
    status: 409,
    en: 'Built-in names are the same for every shop and cannot be changed.',
    ur: 'پہلے سے موجود نام سب دکانوں کے لیے ایک ہیں، تبدیل نہیں ہو سکتے۔',
  },
  name_taken: {
    status: 409,
    en: '{{name}} is already in the list.',
    ur: '{{name}} پہلے سے لسٹ میں ہے۔',
  },
  name_in_use: {
    status: 409,
    en: '{{name}} is in use. Rename it instead of deleting it.',
    ur: '{{name}} استعمال میں ہے۔ ڈیلیٹ کرنے کے بجائے نام بدل لیں۔',
  },
} as const satisfies Record<string, { status: number; en: string; ur: string }>

export type RefusalCode = keyof typeof refusals

/** The record `error` in the body of a refused request. */
export interface RefusalBody {
  code: RefusalCode
  message_en: string
  message_ur: string
  details?: unknown
}
