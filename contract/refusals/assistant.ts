export const assistantRefusals = {
  assistant_off: {
    status: 409,
    en: 'The assistant is not switched on for this server.',
    ur: 'اس سرور پر اسسٹنٹ چالو نہیں ہے۔',
  },
  assistant_limit: {
    status: 429,
    en: "Today's {{limit}} questions and photos are used up. Try again tomorrow.",
    ur: 'آج کے {{limit}} سوال اور تصویریں پوری ہو گئیں۔ کل دوبارہ کوشش کریں۔',
  },
  ai_failed: {
    status: 409,
    en: "The assistant's service does not answer right now. Try again in a moment.",
    ur: 'اسسٹنٹ کی سروس ابھی جواب نہیں دے رہی۔ تھوڑی دیر بعد دوبارہ کوشش کریں۔',
  },
} as const
