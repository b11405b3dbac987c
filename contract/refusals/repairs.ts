export const repairRefusals = {
  repair_needs_phone: {
    status: 422,
    en: 'Pick the customer and write the name of the phone.',
    ur: 'گاہک چنیں اور موبائل کا نام لکھیں۔',
  },
  repair_needs_fault: {
    status: 422,
    en: 'Say what the problem is.',
    ur: 'بتائیں کہ خرابی کیا ہے۔',
  },
  own_repair_has_no_customer: {
    status: 422,
    en: "The shop's own device has no customer and no advance.",
    ur: 'دکان کے اپنے موبائل کا نہ گاہک ہوتا ہے نہ ایڈوانس۔',
  },
  not_a_technician: {
    status: 422,
    en: 'This person is no longer a technician here. Pick another.',
    ur: 'یہ شخص اب یہاں ٹیکنیشن نہیں۔ کوئی اور چنیں۔',
  },
  repair_closed: {
    status: 409,
    en: '{{no}} is closed: the phone has been given back, or the job was deleted.',
    ur: '{{no}} بند ہو چکی ہے: موبائل واپس ہو چکا ہے یا مرمت ڈیلیٹ ہو گئی ہے۔',
  },
  repair_not_given_back: {
    status: 409,
    en: '{{no}} is open or deleted, so there is no giving back to undo.',
    ur: '{{no}} کھلی ہے یا ڈیلیٹ ہو چکی ہے، اس لیے منسوخ کرنے کو کوئی واپسی نہیں۔',
  },
  repair_at_lab: {
    status: 409,
    en: '{{no}} is at {{lab}}. On the job, first enter "Back from lab" or cancel the trip.',
    ur: '{{no}} ابھی {{lab}} کے پاس ہے۔ پہلے مرمت کے صفحے پر لیب سے واپسی درج کریں یا چکر منسوخ کریں۔',
  },
  repair_not_ready: {
    status: 409,
    en: '{{no}} is not ready yet. First mark it as fixed.',
    ur: '{{no}} ابھی تیار نہیں۔ پہلے درج کریں کہ موبائل ٹھیک ہو گیا۔',
  },
  technician_gives_back: {
    status: 403,
    en: 'A technician cannot give a phone back. Ask somebody at the counter.',
    ur: 'ٹیکنیشن موبائل واپس نہیں دے سکتا۔ کاؤنٹر پر کسی سے کہیں۔',
  },
  not_a_lab: {
    status: 422,
    en: '{{name}} is not saved as a lab or technician.',
    ur: '{{name}} لیب یا ٹیکنیشن کے طور پر درج نہیں۔',
  },
  trip_over: {
    status: 409,
    en: 'This trip is over: the phone is back, or the trip was cancelled.',
    ur: 'یہ چکر ختم ہو چکا ہے: موبائل واپس آ گیا ہے یا چکر منسوخ ہو گیا ہے۔',
  },
} as const
