export const reportRefusals = {
  invalid_period: {
    status: 422,
    en: 'The first day is after the last. Choose the days again.',
    ur: 'پہلا دن آخری دن کے بعد ہے۔ تاریخیں دوبارہ چنیں۔',
  },
  unknown_account: {
    status: 404,
    en: 'The shop has no such account. Choose one from the chart of accounts.',
    ur: 'دکان میں ایسا کوئی اکاؤنٹ نہیں۔ چارٹ آف اکاؤنٹس میں سے چنیں۔',
  },
  period_too_long: {
    status: 422,
    en: 'This period is longer than a hundred years. Check the year of both days.',
    ur: 'یہ مدت سو سال سے زیادہ ہے۔ دونوں تاریخوں کا سال دیکھ لیں۔',
  },
} as const
