/** The sentences of answers that are given without an AI service, in English, Roman Urdu and Urdu. */
export const sentences = {
  notUnderstood: [
    'I did not understand that. Ask me, for example:\n"How much did we sell today?"\n"Who owes the most?"\n"How many phones are in stock?"',
    'Yeh sawal samajh nahi aaya. Misaal ke taur par yeh poochein:\n"Aaj kitni bikri hui?"\n"Sab se zyada udhaar kis par hai?"\n"Stock mein kitne phone hain?"',
    'یہ سوال سمجھ نہیں آیا۔ مثال کے طور پر یہ پوچھیں:\n"آج کتنی فروخت ہوئی؟"\n"سب سے زیادہ ادھار کس پر ہے؟"\n"اسٹاک میں کتنے موبائل ہیں؟"',
  ],
  unclear_days: [
    'I did not understand which days you mean. Write them like "25-12-2026", "last week" or "1 December to 15 December".',
    'Samajh nahi aaya ke kaun se din. Aise likhein: "25-12-2026", "pichle hafte" ya "1 December se 15 December tak".',
    'سمجھ نہیں آیا کہ کون سے دن۔ ایسے لکھیں: "25-12-2026"، "پچھلے ہفتے" یا "1 دسمبر سے 15 دسمبر تک"۔',
  ],
  notUsed: [
    'I could not use "{text}" for this.',
    '"{text}" is jawab mein kaam nahi aaya.',
    '"{text}" اس جواب میں کام نہیں آیا۔',
  ],
  wholeShop: ["It is the whole shop's:", 'Yeh poori dukaan ka hai:', 'یہ پوری دکان کا ہے:'],
  onlyNow: [
    'I know this only as it is now:',
    'Yeh sirf abhi ka bata sakta hoon:',
    'یہ صرف ابھی کا بتا سکتا ہوں:',
  ],
  onlyToday: [
    'Other days are for the owner and the manager. This is today:',
    'Doosre dinon ka hisaab maalik aur manager ke liye hai. Yeh aaj ka hai:',
    'دوسرے دنوں کا حساب مالک اور منیجر کے لیے ہے۔ یہ آج کا ہے:',
  ],

  hisaabOf: ['Hisaab of {days}', '{days} ka hisaab', '{days} کا حساب'],
  sales: [
    'Sold: {amount} (bills: {bills}, phones: {phones})',
    'Bikri: {amount} (bill: {bills}, phone: {phones})',
    'فروخت: {amount} (بل: {bills}، موبائل: {phones})',
  ],
  salesWithoutPhones: [
    'Sold: {amount} (bills: {bills})',
    'Bikri: {amount} (bill: {bills})',
    'فروخت: {amount} (بل: {bills})',
  ],
  onUdhaar: ['On udhaar: {amount}', 'Udhaar par: {amount}', 'ادھار پر: {amount}'],
  bought: ['Bought: {amount}', 'Khareed: {amount}', 'خریداری: {amount}'],
  expenses: ['Expenses: {amount}', 'Kharche: {amount}', 'خرچے: {amount}'],
  profit: [
    'Real profit (after expenses): {amount}',
    'Asal munafa (kharchon ke baad): {amount}',
    'اصل منافع (خرچوں کے بعد): {amount}',
  ],
  loss: [
    'Loss (after expenses): {amount}',
    'Nuqsan (kharchon ke baad): {amount}',
    'نقصان (خرچوں کے بعد): {amount}',
  ],
  booksHidden: [
    "Profit, expenses, purchases and the shop's money are for the owner and the manager.",
    'Munafa, kharche, khareed aur dukaan ke paise maalik aur manager ke liye hain.',
    'منافع، خرچے، خریداری اور دکان کے پیسے مالک اور منیجر کے لیے ہیں۔',
  ],
  money: [
    'In the drawer: {cash}. In banks and wallets: {bank}',
    'Galle mein: {cash}. Bank aur wallet mein: {bank}',
    'گلے میں: {cash}۔ بینک اور والٹ میں: {bank}',
  ],
  onItsWay: [
    'Cheques and money on its way: {amount}',
    'Cheque aur raqam jo abhi pohanchi nahi: {amount}',
    'چیک اور رقم جو ابھی پہنچی نہیں: {amount}',
  ],
  installments: [
    'Installments due today: {due}, late: {late}',
    'Aaj ki qistein: {due}, late: {late}',
    'آج کی قسطیں: {due}، لیٹ: {late}',
  ],

  khatas: [
    'To get: {get}. To give: {give}',
    'Lene hain: {get}. Dene hain: {give}',
    'لینے ہیں: {get}۔ دینے ہیں: {give}',
  ],
  owes: ['{name} owes you {amount}', '{name} se {amount} lene hain', '{name} سے {amount} لینے ہیں'],
  isOwed: ['You owe {name} {amount}', '{name} ko {amount} dene hain', '{name} کو {amount} دینے ہیں'],
  isClear: ['The khata of {name} is clear', '{name} ka khata saaf hai', '{name} کا کھاتہ صاف ہے'],
  moreNamesakes: [
    '{count} more people are called "{text}". Add the number or the city.',
    '"{text}" naam ke {count} aur log hain. Sath number ya shehar bhi likhein.',
    '"{text}" نام کے {count} اور لوگ ہیں۔ ساتھ نمبر یا شہر بھی لکھیں۔',
  ],
  nobodyCalled: [
    'I found nobody called "{text}". All khatas together:',
    '"{text}" naam ka koi nahi mila. Sab khate mila kar:',
    '"{text}" نام کا کوئی نہیں ملا۔ سب کھاتے ملا کر:',
  ],

  noSuchPhone: [
    'I found no phone of this shop with the number {text}.',
    '{text} number ka is dukaan ka koi phone nahi mila.',
    '{text} نمبر کا اس دکان کا کوئی موبائل نہیں ملا۔',
  ],
  phone: ['{label} · {imei}', '{label} · {imei}', '{label} · {imei}'],
  cameIn: ['Came in on {day}', '{day} ko aaya', '{day} کو آیا'],
  asking: ['Asking price: {amount}', 'Bechne ki qeemat: {amount}', 'بیچنے کی قیمت: {amount}'],
  cost: ['Cost: {amount}', 'Laagat: {amount}', 'لاگت: {amount}'],
  in_stock: ['In stock', 'Stock mein hai', 'اسٹاک میں ہے'],
  faulty: ['In stock, faulty', 'Stock mein hai, kharab', 'اسٹاک میں ہے، خراب'],
  on_loan: ['Out on amanat', 'Amanat par gaya hua hai', 'امانت پر گیا ہوا ہے'],
  with_customer_for_approval: [
    'With a customer to try',
    'Gahak ke paas dekhne ke liye hai',
    'گاہک کے پاس دیکھنے کے لیے ہے',
  ],
  sold: ['Sold', 'Bik chuka hai', 'بک چکا ہے'],
  in_repair: ['In repair', 'Repair mein hai', 'مرمت میں ہے'],
  returned_to_supplier: [
    'Returned to its seller',
    'Bechne wale ko wapas ho gaya',
    'بیچنے والے کو واپس ہو گیا',
  ],
  transferred: ['Sent to another branch', 'Doosri branch ko gaya', 'دوسری برانچ کو گیا'],
  used_for_parts: ['Used for parts', 'Purzon mein lag gaya', 'پرزوں میں لگ گیا'],
  written_off: ['Missing, written off', 'Gum, stock se nikala', 'گم، اسٹاک سے نکالا'],

  devices: [
    'In stock: {count} (phones: {phones}). Ready to sell: {ready}',
    'Stock mein: {count} (phone: {phones}). Bechne ke liye tayyar: {ready}',
    'اسٹاک میں: {count} (موبائل: {phones})۔ بیچنے کے لیے تیار: {ready}',
  ],
  devicesWithoutPhones: [
    'In stock: {count}. Ready to sell: {ready}',
    'Stock mein: {count}. Bechne ke liye tayyar: {ready}',
    'اسٹاک میں: {count}۔ بیچنے کے لیے تیار: {ready}',
  ],
  items: [
    'Accessories: {pieces} pieces. Items running low: {low}',
    'Accessories: {pieces} piece. Kam hote items: {low}',
    'ایکسیسریز: {pieces} عدد۔ کم ہوتے آئٹم: {low}',
  ],
  stockValue: ['Worth at cost: {amount}', 'Laagat par maal: {amount}', 'لاگت پر مال: {amount}'],
  inAll: ['In stock: {count}', 'Stock mein: {count}', 'اسٹاک میں: {count}'],
  onShelf: [
    '{label}: {count} in stock, {price}',
    '{label}: stock mein {count}, {price}',
    '{label}: اسٹاک میں {count}، {price}',
  ],
  onShelfUnpriced: [
    '{label}: {count} in stock, no price set',
    '{label}: stock mein {count}, qeemat nahi likhi',
    '{label}: اسٹاک میں {count}، قیمت نہیں لکھی',
  ],
  notInStock: [
    'I found no "{text}" in stock.',
    '"{text}" stock mein nahi mila.',
    '"{text}" اسٹاک میں نہیں ملا۔',
  ],
  lastSold: [
    'Last sold: {label} on {day} for {amount}',
    'Aakhri baar: {label}, {day} ko {amount} mein bika',
    'آخری بار: {label}، {day} کو {amount} میں بکا',
  ],
  whichRate: [
    'The rate of what? Name the model, such as "rate of iPhone 13".',
    'Kis ka rate? Model likhein, jaise "iPhone 13 ka rate".',
    'کس کا ریٹ؟ ماڈل لکھیں، جیسے "iPhone 13 کا ریٹ"۔',
  ],
  whichRateOfGoods: [
    'The rate of what? Write its name.',
    'Kis ka rate? Naam likhein.',
    'کس کا ریٹ؟ نام لکھیں۔',
  ],

  bestOf: ['Sold best, {days}', 'Sab se zyada bika, {days}', 'سب سے زیادہ بکا، {days}'],
  soldOfThese: [
    'Sold: {count} for {amount}, {days}',
    '{count} bikay, {amount} mein, {days}',
    '{count} بکے، {amount} میں، {days}',
  ],
  noneSold: [
    'I found no "{text}" among what was sold, {days}',
    'Bikay hue maal mein "{text}" nahi mila, {days}',
    'بکے ہوئے مال میں "{text}" نہیں ملا، {days}',
  ],
  noBestSellers: [
    'I found no best sellers, {days}',
    'Zyada bikne wala kuch nahi mila, {days}',
    'زیادہ بکنے والا کچھ نہیں ملا، {days}',
  ],
  best: [
    '{label}: {count} sold, {amount}',
    '{label}: {count} bikay, {amount}',
    '{label}: {count} بکے، {amount}',
  ],
} satisfies Record<string, [en: string, roman: string, ur: string]>
