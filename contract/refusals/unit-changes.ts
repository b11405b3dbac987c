export const unitChangeRefusals = {
  event_not_allowed: {
    status: 422,
    en: '{{unit}}: this cannot be entered by hand. It comes into the history with its bill or job.',
    ur: '{{unit}}: یہ ہاتھ سے درج نہیں ہو سکتا۔ یہ اپنے بل یا کام کے ساتھ خود ہسٹری میں آتا ہے۔',
  },
  empty_note: {
    status: 422,
    en: '{{unit}}: write the note first.',
    ur: '{{unit}}: پہلے نوٹ لکھیں۔',
  },
  no_fault_named: {
    status: 422,
    en: '{{unit}}: tick at least one fault.',
    ur: '{{unit}}: کم از کم ایک خرابی چنیں۔',
  },
  has_no_imei: {
    status: 422,
    en: '{{unit}} takes no SIM, so it has no IMEI.',
    ur: '{{unit}} میں سم نہیں لگتی، اس لیے اس کا IMEI نہیں ہوتا۔',
  },
  imei2_of_phones: {
    status: 422,
    en: '{{unit}}: only a mobile has a second IMEI.',
    ur: '{{unit}}: دوسرا IMEI صرف موبائل کا ہوتا ہے۔',
  },
  same_imei: {
    status: 422,
    en: '{{unit}} has these numbers already. Type the right one.',
    ur: '{{unit}} کے یہی نمبر پہلے سے درج ہیں۔ درست نمبر لکھیں۔',
  },
  not_missing: {
    status: 409,
    en: '{{unit}} is not written off as missing.',
    ur: '{{unit}} گم کے طور پر اسٹاک سے نکالا ہوا نہیں ہے۔',
  },
  not_locked: {
    status: 409,
    en: '{{unit}} is not in stock as a locked phone. To write it off as missing, give a reason.',
    ur: '{{unit}} اسٹاک میں لاک موبائل کے طور پر درج نہیں۔ گم ہونے پر اسٹاک سے نکالنے کے لیے وجہ لکھیں۔',
  },
  not_untouched_opening: {
    status: 409,
    en: '{{unit}} cannot be removed: that is only for old stock with which nothing was done since.',
    ur: '{{unit}} ہٹایا نہیں جا سکتا: صرف وہ پرانا اسٹاک ہٹتا ہے جس کے ساتھ بعد میں کچھ نہ ہوا ہو۔',
  },
} as const
