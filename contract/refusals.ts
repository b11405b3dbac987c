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
  not_found: { status: 404, en: 'This record was not found in this shop.', ur: 'یہ ریکارڈ اس دکان میں نہیں ملا۔' },
  forbidden: { status: 403, en: 'Your role may not do this. Ask the owner.', ur: 'آپ کے عہدے کو اس کی اجازت نہیں۔ مالک سے کہیں۔' },
  no_shop: { status: 403, en: 'Choose a shop first.', ur: 'پہلے دکان چنیں۔' },
  too_many_requests: {
    status: 429,
    en: 'Too many requests at once. Wait a moment and try again.',
    ur: 'ایک ساتھ بہت زیادہ درخواستیں۔ ذرا رک کر دوبارہ کوشش کریں۔',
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
    ur: 'اسی وقت کسی اور نے یہی محفوظ کیا۔ دوبارہ دیکھ کر پھر کوشش کریں۔',
  },
  no_file: { status: 422, en: 'Choose a file first.', ur: 'پہلے فائل چنیں۔' },
  unreadable: { status: 400, en: 'The server could not read this request.', ur: 'سرور یہ درخواست نہیں پڑھ سکا۔' },
  unknown_address: { status: 404, en: 'The server does not know this address.', ur: 'سرور یہ پتہ نہیں جانتا۔' },
  // The only one that is no refusal but our own failure.
  fault: {
    status: 500,
    en: 'Something went wrong on the server (no. {{number}}). Try again in a moment.',
    ur: 'سرور میں کچھ خراب ہو گیا (نمبر {{number}})۔ تھوڑی دیر بعد دوبارہ کوشش کریں۔',
  },

  // Signing in
  signed_out: { status: 401, en: 'You are signed out. Log in again.', ur: 'آپ لاگ آؤٹ ہو چکے ہیں۔ دوبارہ لاگ اِن کریں۔' },
  bad_credentials: {
    status: 401,
    en: 'The mobile number, password or PIN is not right.',
    ur: 'موبائل نمبر، پاس ورڈ یا پن درست نہیں۔',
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
