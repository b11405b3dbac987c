export const itemRefusals = {
  variant_taken: {
    status: 409,
    en: '{{item}} has "{{label}}" already.',
    ur: '{{item}} میں "{{label}}" پہلے سے موجود ہے۔',
  },
  item_was_moved: {
    status: 409,
    en: 'Pieces of {{item}} came or went since, so it stays.',
    ur: '{{item}} کے عدد بعد میں آئے یا گئے ہیں، اس لیے یہ رہے گا۔',
  },
  item_in_stock: {
    status: 409,
    en: '{{item}}: the count is {{qty}}. Adjust it to 0 before you delete it.',
    ur: '{{item}}: تعداد {{qty}} ہے۔ ڈیلیٹ کرنے سے پہلے اسٹاک درست کر کے 0 کریں۔',
  },
  item_reserved: {
    status: 409,
    en: '{{item}} is reserved for a customer. Release that first.',
    ur: '{{item}} ایک گاہک کے لیے رکھا ہوا ہے۔ پہلے وہ ریزرویشن ختم کریں۔',
  },
  item_on_repair: {
    status: 409,
    en: '{{item}} is a part of the open repair {{no}}. Take it off that bill first.',
    ur: '{{item}} کھلی مرمت {{no}} کے بل میں لگا ہے۔ پہلے وہاں سے ہٹائیں۔',
  },
  no_change: {
    status: 422,
    en: 'This changes nothing. Type a number other than 0.',
    ur: 'اس سے کچھ نہیں بدلتا۔ 0 کے علاوہ کوئی ہندسہ لکھیں۔',
  },
  not_an_adjustment: {
    status: 409,
    en: 'Only an adjustment made by hand can be undone here.',
    ur: 'یہاں صرف ہاتھ سے کی گئی ایڈجسٹمنٹ واپس ہو سکتی ہے۔',
  },
  price_below_zero: {
    status: 422,
    en: 'The price of {{item}} would fall below 0. No price was changed.',
    ur: '{{item}} کی قیمت 0 سے نیچے چلی جاتی۔ کوئی قیمت نہیں بدلی گئی۔',
  },
  not_a_unit_kind: {
    status: 422,
    en: '{{item}}: only a watch or a tablet can be made a unit.',
    ur: '{{item}}: صرف گھڑی یا ٹیبلٹ کو یونٹ بنایا جا سکتا ہے۔',
  },
  not_reserved: {
    status: 409,
    en: 'This is no longer reserved.',
    ur: 'یہ اب کسی کے لیے رکھا ہوا نہیں۔',
  },
  not_pending: {
    status: 409,
    en: 'This is no longer pending.',
    ur: 'یہ چیز اب باقی نہیں۔',
  },
} as const
