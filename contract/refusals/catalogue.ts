export const catalogueRefusals = {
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
} as const
