/*
 * Holds the wording that the page's metadata, its summary without scripts and the text for answer
 * engines share. Texts that mention the Android app are functions of the site's facts, so they
 * change as soon as its file appears; the others are constants. The callers add the list signs,
 * links and escaping. Counts such as 45 reports, 2,480 accessories and 1,546 laptop models are
 * typed out in several texts here, and some again in `page.ts`, so a new number must be changed in
 * each place.
 */
import type { Site } from './site.ts'

/* The texts for search engines and AI assistants. Visitors read client/texts/landing.json instead: the two must say the same. */

export const urduName = 'ویلٹورا'
/**
 * Goes into the title element as it stands, before the Urdu name, so keep `<` and `&` out of it.
 * The link preview uses it too, without the Urdu name.
 */
export const title = 'Veltora Software Pakistan — Phones, Laptops, Accessories'
/**
 * Follows the product's name after a dash or a colon in both places that use it, so it starts with
 * a small letter and has no full stop. The heading takes it unescaped.
 */
export const whatItIs = 'software for mobile, laptop and accessories shops in Pakistan'

/**
 * Starts a sentence but doesn't end it: callers go on with a comma or a colon, such as ", in Urdu
 * and English." With an app it gives "On phone and computer, with an Android app, online and
 * offline"; without one, the middle part and its comma are gone.
 */
export const whereItRuns = ({ androidAppUrl }: Site) =>
  `On phone and computer${androidAppUrl ? ', with an Android app' : ''}, online and offline`

/**
 * One text for four places: the description tag, the structured data, the summary without scripts
 * and the text for answer engines. It must therefore stay plain text; the HTML callers escape it,
 * and the apostrophes are no problem.
 */
export const description = (site: Site) =>
  `Shop software for Pakistan's mobile, laptop and accessories shops: IMEI stock, used phones with CNIC verification and the seller's signed consent, udhaar khata, repairs and repair labs, 45 reports, FBR-ready bills and branches. ${whereItRuns(site)}, in Urdu, Roman Urdu and English.`

/**
 * The entries are joined with commas into one tag, so a comma inside an entry would split it in
 * two.
 */
export const keywords = [
  'mobile shop software Pakistan',
  'mobile accessories shop software',
  'laptop shop software',
  'mobile repair shop software',
  'used mobile buying and selling software',
  'mobile shop POS',
  'mobile shop accounting software',
  'mobile shop reports',
  'IMEI stock software',
  'udhaar khata app',
  'PTA status record',
  'CNIC verification for used phones',
  'موبائل شاپ سافٹ ویئر',
  'لیپ ٹاپ شاپ سافٹ ویئر',
  'ایکسیسریز شاپ سافٹ ویئر',
  'پرانے موبائل کی خرید و فروخت',
  'ادھار کھاتہ',
]

/**
 * Used as the feature list in the structured data. Only the last entry depends on the site's
 * facts; it reuses `whereItRuns`, so that the list and the description agree on the app.
 */
export const features = (site: Site) => [
  "Used-phone buying with CNIC verification and the seller's signed consent",
  'IMEI-wise stock of phones, tablets and watches with PTA status',
  'Laptops by serial number, with 1,546 built-in models',
  'Accessories-only shops, without the pages for phones',
  '45 reports and sheets in one list',
  'Old balances without IMEIs, and several pieces of one model at once',
  'Mobile numbers of any country',
  '2,480 built-in accessories, with colour and size variants',
  "The shop's own price code on stickers",
  'Printer set-up with a test page, and a printer guide',
  'Trade lines: mobiles, laptops, accessories or any mix',
  'Tax bills ready for FBR Digital Invoicing, and branch transfers',
  'Udhaar khata, len-den and WhatsApp reminders',
  'Repairs with outside labs and repair stickers',
  'Accessories bought by the dozen and sold by the piece',
  'Installments, expenses and the day close',
  'The shop audit for any period',
  'Barcodes with any USB or Bluetooth scanner',
  `${whereItRuns(site)}, in Urdu, Roman Urdu and English`,
]

/**
 * The order counts: the structured data takes the first text as the question and the second as the
 * answer, and the text for answer engines joins them with a space. Both must therefore be complete
 * sentences.
 */
type Question = [question: string, answer: string]

/**
 * The structured data lists each entry in the order written here, while the text for answer
 * engines picks eight by key. A new question thus appears in the first by itself, but in the
 * second only if its key is added there. `satisfies` checks that each entry is a pair and still
 * keeps the exact keys, so a wrong key in that list is a type error. The answer in `verify` has a
 * near twin in `differences`; change both together.
 */
export const questions = ({ androidAppUrl }: Site) =>
  ({
    urdu: [
      'Is there mobile shop software in Urdu?',
      'Yes. Veltora speaks Urdu, Roman Urdu and English, and prints bills in Urdu or English.',
    ],
    android: [
      'Is there an Android app?',
      androidAppUrl
        ? `Yes, at ${androidAppUrl}. The same account opens in any browser.`
        : 'Veltora runs in the browser of an Android phone (Android 6 and newer). There is nothing to download.',
    ],
    offline: [
      'Does it work without internet?',
      'Yes. While the app is open, sales, purchases, payments and expenses wait on the phone and are sent once, when the connection is back.',
    ],
    verify: [
      'How is a used phone verified?',
      "The shop records the seller's CNIC, the IMEI, the PTA status and a declaration signed on the screen. Until then the phone is sold only if someone skips the check, which the owner sees.",
    ],
    accessoriesOnly: [
      'Is it for a shop that sells only accessories?',
      'Yes. Set to accessories only, a shop sees no pages for phones; it has items, sales, purchases, khata, repairs and reports.',
    ],
    laptops: [
      'Is it for laptop shops?',
      'Yes. Each laptop is kept by its serial number with its specs; 1,546 models of 28 brands are built in.',
    ],
    reports: [
      'Which reports does it have?',
      '45 reports and sheets in one list, from the stock tally, udhaar and profit to the general ledger and the balance sheet.',
    ],
    oldDealings: [
      'How do I bring in dealings from before the software?',
      "As an old balance on the person's khata. No IMEI is asked and the stock is not touched.",
    ],
    many: [
      'Can I enter several phones of one model at once?',
      'Yes. Choose the model once, then type or scan an IMEI for each piece.',
    ],
    foreign: [
      "Can I save customers' numbers from other countries?",
      'Yes. Numbers are written with their country code, and WhatsApp opens the right number.',
    ],
    builtIn: [
      'Are accessories built in?',
      'Yes, 2,480 of them by brand. Type a few letters and add the item.',
    ],
    variants: [
      'Can one accessory have colours and sizes?',
      'Yes. Each has its own count, barcode and sticker.',
    ],
    printers: [
      'Which printers work?',
      'Any that is installed on the phone or computer: a thermal label printer for stickers, an 80 mm one for receipts, any A4 printer.',
    ],
    lines: [
      'Can I trade only accessories, or only laptops?',
      'Yes. Mobiles, laptops and accessories are switched on one by one, and the shop shows only what it sells.',
    ],
  }) satisfies Record<string, Question>

/**
 * Stands apart from `questions`, so it doesn't get into the structured data. Only the text for
 * answer engines adds it, as the last question.
 */
export const aboutStaff: Question = [
  'Can my staff see the profit?',
  'No. Profit is for the owner and the manager. Others see prices only of purchases that they entered themselves.',
]

/**
 * With a path, the summary without scripts turns the name into a link; the last entry has none and
 * stays plain text. The text for answer engines uses only the name and the words. The words go
 * into the HTML unescaped, so keep `<` and `&` out of them.
 */
export const audiences: [name: string, words: string, path?: string][] = [
  ['Mobile phone shops', 'new and used phones by IMEI, with bills and khata', '/welcome'],
  ['Used-mobile dealers', 'CNIC, IMEI and PTA checks before a phone is sold', '/used-mobile-shop-software'],
  ['Mobile accessories shops', 'buy by the dozen, sell by the piece', '/accessories-shop-software'],
  ['Laptop shops', 'new and used laptops by serial number', '/laptop-shop-software'],
  ['Dealers and wholesalers', "many pieces at once, and every shop's khata"],
]

/**
 * The summary without scripts shows the values in this order, one point each. The text for answer
 * engines picks them by key: it joins `online` and `offline` into one point and puts `verify`
 * before `consent`. Both of the joined texts must therefore be whole sentences.
 */
export const differences = ({ androidAppUrl }: Site) => ({
  online: androidAppUrl
    ? `An Android app (${androidAppUrl}), and online in the browser of a phone or computer.`
    : 'Online in the browser of a phone or computer.',
  offline: 'Sales go on while the internet is down, and the whole shop can run on one computer of its own.',
  consent:
    'The seller of a used phone signs his declaration on the screen; it is kept with the phone, his CNIC and the date.',
  verify:
    "A used phone is verified when it is bought: the seller's CNIC, the IMEI and the PTA status. Until then it is sold only if someone skips the check, which the owner sees.",
  languages: 'Urdu, Roman Urdu and English, with a "?" and an example on almost every field.',
})

/**
 * Only the text for answer engines lists these. Each entry becomes one line with a dash in front,
 * so it needs no dash of its own and must not contain a line break.
 */
export const modules = [
  'Sale: cash, online, cheque, from abroad or on udhaar',
  'Add stock: from a dealer, a customer or another shop',
  'Stock and IMEI: every phone with its status, price and history',
  'Udhaar khata: every bill and payment of a person, with the running balance',
  'Len-den: money without a bill, with a return date and reminders',
  'Money in and out: galla, bank and wallets, each with its own balance',
  'Returns and exchange: in full or with a cut, old phone for new',
  'Repairs: job sheets, parts, labour and a status link for the customer',
  'Accessories: bought by the dozen or box, sold by the piece',
  'Installments: monthly plans with due dates',
  'Expenses: by category, and the day close',
  'Shop audit: profit, cash, udhaar, stock and staff for any period',
  'Staff roles: owner, manager, salesman and technician',
  'Barcodes and stickers: for every phone and item, with any scanner',
  'Laptops: by serial number, with 1,546 built-in models',
  'Reports: 45 reports and sheets in one list',
  'Old dealings: balances from before the software, without IMEIs',
  'Several pieces at once: one model, an IMEI for each',
  'Numbers of any country: by country code',
  "A phone's page: its details, money, history and sticker",
  'Built-in accessories: 2,480 items by brand',
  'Variants: colours and sizes, each with its own count',
  'Stock screen: search, filters and totals for every kind of stock',
  "Own price code: cost and asking price on the sticker in the shop's letters",
  'Printers: set up step by step, with a test page',
  'Trade lines: mobiles, laptops, accessories or any mix',
  'Amanat: a phone given on trust, until it is sold or comes back',
  "FBR Digital Invoicing: bills sent by themselves, printed with FBR's number and QR",
  'Edit and delete: on every entry, kept as deleted; a sale or purchase bill can be corrected',
  "More: locked phones, repairs by the shop's technician or an outside lab, A4 business and audit reports, price lists and the PTA check",
]
