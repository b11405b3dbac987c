/** Refusals for parties and money. */
export const moneyRefusals = {
  customer_money_used: {
    status: 409,
    en: 'Less of the customer’s money is with you than this screen has shown. Look again at what he pays now.',
    ur: 'گاہک کی جتنی رقم اسکرین نے دکھائی تھی، اب آپ کے پاس اس سے کم ہے۔ دوبارہ دیکھ لیں کہ وہ ابھی کتنا دے گا۔',
  },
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
  party_holds_phone: {
    status: 409,
    en: '{{name}} still has a phone from the shop. Once it has come back or is sold, you can delete.',
    ur: '{{name}} کے پاس ابھی دکان کا دیا ہوا موبائل ہے۔ اس کے واپس آنے یا بکنے کے بعد ڈیلیٹ کریں۔',
  },
  party_dealt_with: {
    status: 409,
    en: '{{name}} has been dealt with since, so the khata stays.',
    ur: '{{name}} کے ساتھ بعد میں لین دین ہوا ہے، اس لیے کھاتہ رہے گا۔',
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
    en: '{{name}} is not at zero. Bring it to zero by moving money between the accounts, then delete it.',
    ur: '{{name_ur}} کا بیلنس صفر نہیں۔ پہلے رقم ٹرانسفر کر کے اسے صفر کریں، پھر ڈیلیٹ کریں۔',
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
  day_closed: { status: 409, en: 'This day was already closed.', ur: 'یہ دن پہلے ہی بند ہو چکا ہے۔' },
} as const
