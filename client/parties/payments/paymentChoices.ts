/** The banks that are offered first. The names must be those of `bankList`. */
export const quickBanks = [
  'Easypaisa',
  'JazzCash',
  'Raast',
  'HBL',
  'Meezan Bank',
  'UBL',
  'MCB',
  'Bank Alfalah',
  'Allied Bank',
  'NBP',
  'SadaPay',
  'NayaPay',
]

/** The countries from which remittances come. Those with the most Pakistani workers come first. */
export const remittanceCurrencies = [
  { code: 'SAR', country: { en: 'Saudi Arabia', ur: 'سعودی عرب' } },
  { code: 'AED', country: { en: 'UAE', ur: 'یو اے ای' } },
  { code: 'GBP', country: { en: 'UK', ur: 'برطانیہ' } },
  { code: 'USD', country: { en: 'USA', ur: 'امریکہ' } },
  { code: 'EUR', country: { en: 'Europe', ur: 'یورپ' } },
  { code: 'QAR', country: { en: 'Qatar', ur: 'قطر' } },
  { code: 'KWD', country: { en: 'Kuwait', ur: 'کویت' } },
  { code: 'OMR', country: { en: 'Oman', ur: 'عمان' } },
  { code: 'BHD', country: { en: 'Bahrain', ur: 'بحرین' } },
  { code: 'MYR', country: { en: 'Malaysia', ur: 'ملائیشیا' } },
  { code: 'CAD', country: { en: 'Canada', ur: 'کینیڈا' } },
  { code: 'AUD', country: { en: 'Australia', ur: 'آسٹریلیا' } },
  { code: 'NOK', country: { en: 'Norway', ur: 'ناروے' } },
  { code: 'SEK', country: { en: 'Sweden', ur: 'سویڈن' } },
  { code: 'CHF', country: { en: 'Switzerland', ur: 'سوئٹزرلینڈ' } },
  { code: 'JPY', country: { en: 'Japan', ur: 'جاپان' } },
  { code: 'CNY', country: { en: 'China', ur: 'چین' } },
  { code: 'TRY', country: { en: 'Turkey', ur: 'ترکی' } },
]

/**
 * The services through which a remittance can arrive, in the order of the chips. The name itself
 * is stored in the draft and sent with the payment, so after a rename, drafts made from older
 * payments match no chip. `Bank transfer` and `Other` are also keys of `translatedNames` in the
 * payment method picker. Rename them in both places, or the label falls back to the plain name in
 * every language.
 */
export const remittanceServices = [
  'Western Union',
  'MoneyGram',
  'Ria',
  'Remitly',
  'Wise',
  'WorldRemit',
  'Xpress Money',
  'Al Ansari',
  'Al Rajhi (Tahweel)',
  'Bank transfer',
  'Other',
]
