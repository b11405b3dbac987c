/** Refusals for saved sales: their customer, their installments, the tax authority. */
export const billRefusals = {
  same_customer: {
    status: 422,
    en: 'This bill is on {{name}} already. Choose another customer.',
    ur: 'یہ بل پہلے ہی {{name}} کے نام پر ہے۔ کوئی اور گاہک چنیں۔',
  },
  plan_not_running: {
    status: 409,
    en: 'This plan is no longer running: it was paid off or cancelled.',
    ur: 'یہ قسطیں اب جاری نہیں: مکمل یا منسوخ ہو چکی ہیں۔',
  },
  above_plan: {
    status: 422,
    en: 'Only {{left}} is left on this plan.',
    ur: 'ان قسطوں میں صرف {{left}} باقی ہیں۔',
  },
  fbr_needs_ntn: {
    status: 422,
    en: 'FBR needs the shop’s NTN. Add it under Tax registration first; if you have only a CNIC, write that there.',
    ur: 'ایف بی آر کے لیے دکان کا NTN ضروری ہے۔ پہلے اسے ٹیکس رجسٹریشن میں لکھیں؛ صرف شناختی کارڈ ہو تو وہاں اسی کا نمبر لکھیں۔',
  },
  ntn_in_use: {
    status: 409,
    en: 'Bills go to FBR under this number. Switch FBR off first, then empty it.',
    ur: 'اسی نمبر پر بل ایف بی آر کو جاتے ہیں۔ پہلے ایف بی آر بند کریں، پھر اسے خالی کریں۔',
  },
  fbr_needs_token: {
    status: 422,
    en: 'FBR needs the security token. Paste it in, exactly as FBR gave it, and save.',
    ur: 'ایف بی آر کا سیکیورٹی ٹوکن ضروری ہے۔ جیسا ایف بی آر نے دیا ہے ویسا ہی لکھ کر محفوظ کریں۔',
  },
  fbr_off: {
    status: 409,
    en: 'Sending bills to FBR is switched off. The owner can switch it on in the settings.',
    ur: 'ایف بی آر کو بل بھیجنا بند ہے۔ مالک دکان کی ترتیبات میں اسے آن کر سکتا ہے۔',
  },
  fbr_deleted_bill: {
    status: 409,
    en: 'This bill was deleted or came back whole, and is not sent again. If IRIS shows it, cancel it there.',
    ur: 'یہ بل ڈیلیٹ ہو چکا ہے یا سارا مال واپس آ چکا ہے، دوبارہ نہیں بھیجا جائے گا۔ اگر IRIS میں نظر آئے تو وہاں منسوخ کر دیں۔',
  },
} as const
