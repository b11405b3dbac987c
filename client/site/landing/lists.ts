/*
 * Holds the website's content as plain data: which features, pictures, steps and questions there
 * are, which icon they have and in what order they come. Most lists consist of `Feature` entries,
 * which fit the cards in cards.tsx once the texts for their `key` have been looked up. The types
 * of icons, screenshots and topics let the compiler reject an unknown name, but a `key` is any
 * string, so a typing error in one shows up only as a wrong or missing text.
 */
import type { LandingTopic } from '../../../contract/site/pages.ts'
import type { IconRole } from './icons.ts'
import type { PhoneShot, WebShot } from './shots.ts'

/* The contents of the website, in the order in which they are shown. The texts for each `key` are in texts/landing.json. */

export interface Feature {
  /**
   * Unique within each list but not across them: `sale` is in both `moduleGuides` and
   * `basicFeatures`. Renaming a key means renaming its texts too.
   */
  key: string
  icon: IconRole
  /**
   * Without it, `FeatureCard` and `GuideCard` draw no picture and give the space to the text.
   * `uniqueCards` wraps this type in `Required`, so there an entry without a screenshot doesn't
   * compile.
   */
  shot?: PhoneShot
}

/**
 * `topic` is set for the kinds of shop that have a page of their own. It repeats the `key` in
 * those entries, but unlike `key` it is checked against `LandingTopic`. Entries such as `repair`
 * have none, so code that builds a link from it must expect `undefined`.
 */
export const audiences: (Feature & { topic?: LandingTopic })[] = [
  { key: 'used', icon: 'verification', topic: 'used' },
  { key: 'new', icon: 'phone' },
  { key: 'repair', icon: 'repair' },
  { key: 'accessories', icon: 'accessories', topic: 'accessories' },
  { key: 'laptops', icon: 'laptop', topic: 'laptops' },
  { key: 'dealers', icon: 'shop' },
]

/** `isOtherLanguage`: the screenshot is in the other language than the page. */
export const uniqueCards: (Required<Feature> & { web?: boolean; isOtherLanguage?: boolean })[] = [
  { key: 'android', icon: 'phone', shot: 'home' },
  { key: 'online', icon: 'computer', shot: 'home', web: true },
  { key: 'offline', icon: 'offline', shot: 'sale' },
  { key: 'consent', icon: 'signature', shot: 'history' },
  { key: 'verify', icon: 'security', shot: 'verify' },
  { key: 'langs', icon: 'languages', shot: 'home', isOtherLanguage: true },
]

/**
 * The list below is much longer than this. Counted from the top, the twelfth entry is
 * `reportshub`, so one more feature at the front moves it to the thirteenth place. Add new entries
 * at the top to keep the order.
 */
export const newFeaturesShown = 12
/** The new features that the website shows, newest first. */
export const newFeatures: Feature[] = [
  { key: 'acclist', icon: 'stockItems', shot: 'items' },
  { key: 'variants', icon: 'looks' },
  { key: 'easybuy', icon: 'purchase', shot: 'purchases' },
  { key: 'stockkinds', icon: 'phone', shot: 'stock' },
  { key: 'pricecode', icon: 'code', shot: 'sticker' },
  { key: 'printers', icon: 'printer' },
  { key: 'fbrguide', icon: 'receipt', shot: 'bill' },
  { key: 'lines', icon: 'shop' },
  { key: 'oldsteps', icon: 'book', shot: 'khata' },
  { key: 'accshop', icon: 'accessories', shot: 'items' },
  { key: 'laptops', icon: 'laptop' },
  { key: 'reportshub', icon: 'chart', shot: 'reports' },
  { key: 'oldbalance', icon: 'book', shot: 'khata' },
  { key: 'many', icon: 'stockItems', shot: 'purchases' },
  { key: 'countries', icon: 'globe' },
  { key: 'phonesheet', icon: 'bill' },
  { key: 'stickerimei', icon: 'barcode', shot: 'label' },
  { key: 'amanat', icon: 'amanat' },
  { key: 'returnsreport', icon: 'return' },
  { key: 'ledger', icon: 'ledger', shot: 'books' },
  { key: 'say', icon: 'moneyMovement', shot: 'payments' },
  { key: 'editdelete', icon: 'return', shot: 'expenses' },
  { key: 'editbill', icon: 'bill', shot: 'invoice' },
  { key: 'stockeasy', icon: 'phone', shot: 'stock' },
  { key: 'phonepage', icon: 'sale', shot: 'sticker' },
  { key: 'locked', icon: 'lock' },
  { key: 'repairwho', icon: 'repair', shot: 'repairjob' },
  { key: 'a4reports', icon: 'chart', shot: 'reports' },
  { key: 'loginsafe', icon: 'security' },
  { key: 'pricelists', icon: 'sheet' },
  { key: 'appearance', icon: 'looks', shot: 'appearance' },
  { key: 'billqr', icon: 'taxBill', shot: 'billcheck' },
  { key: 'fbr', icon: 'taxBill', shot: 'bill' },
  { key: 'taxbill', icon: 'receipt', shot: 'invoice' },
  { key: 'books', icon: 'ledger', shot: 'books' },
  { key: 'transfers', icon: 'transfer' },
  { key: 'repairlink', icon: 'link', shot: 'repairlink' },
  { key: 'cashchange', icon: 'cash', shot: 'sale' },
  { key: 'accounts', icon: 'accounts', shot: 'audit' },
  { key: 'repairlabs', icon: 'lab', shot: 'repairlab' },
  { key: 'sticker', icon: 'sale', shot: 'sticker' },
  { key: 'lending', icon: 'moneyMovement', shot: 'lending' },
  { key: 'help', icon: 'help', shot: 'help' },
  { key: 'trade', icon: 'chart', shot: 'trade' },
  { key: 'repairaudit', icon: 'repair', shot: 'auditrepairs' },
  { key: 'roles', icon: 'roles' },
  { key: 'gst', icon: 'gst' },
  { key: 'barcode', icon: 'barcode', shot: 'label' },
  { key: 'items', icon: 'stockItems', shot: 'items' },
  { key: 'devices', icon: 'tablet', shot: 'tablet' },
  { key: 'lock', icon: 'lock' },
  { key: 'count', icon: 'count', shot: 'count' },
  { key: 'itemreports', icon: 'chart', shot: 'itemreports' },
  { key: 'audit', icon: 'audit', shot: 'audit' },
  { key: 'bulk', icon: 'sheet', shot: 'bulk' },
  { key: 'history', icon: 'history', shot: 'history' },
  { key: 'prices', icon: 'security' },
  { key: 'ai', icon: 'assistant' },
  { key: 'home', icon: 'chart', shot: 'home' },
  { key: 'installments', icon: 'moneyMovement' },
  { key: 'hazri', icon: 'calendar' },
  { key: 'otp', icon: 'code' },
  { key: 'windows', icon: 'computer' },
]

/**
 * `as const` keeps the type at exactly these numbers instead of any `number`, and makes the list
 * read-only.
 */
export const fbrPoints = [1, 2, 3, 4, 5, 6] as const

/**
 * Here the names are the whole entry, without icon or screenshot. The order is that of the steps,
 * so a new one belongs where it happens, not at the end.
 */
export const videoSteps = ['sell', 'bill', 'audit', 'stock', 'khata', 'hisaab', 'labs', 'help'] as const

/**
 * The entries have the shape that `GuideCard` expects, except that it takes the key as `name`:
 * `sale` then leads to texts such as `landing.guide.sale.t`. Returns, installments, security and
 * transfers have no screenshot.
 */
export const moduleGuides: Feature[] = [
  { key: 'sale', icon: 'sale', shot: 'sale' },
  { key: 'purchase', icon: 'purchase', shot: 'purchases' },
  { key: 'stock', icon: 'phone', shot: 'stock' },
  { key: 'verify', icon: 'verification', shot: 'verify' },
  { key: 'khata', icon: 'book', shot: 'khata' },
  { key: 'lending', icon: 'moneyMovement', shot: 'lending' },
  { key: 'payments', icon: 'wallet', shot: 'payments' },
  { key: 'returns', icon: 'return' },
  { key: 'repairs', icon: 'repair', shot: 'repairjob' },
  { key: 'items', icon: 'accessories', shot: 'items' },
  { key: 'installments', icon: 'calendar' },
  { key: 'expenses', icon: 'receipt', shot: 'expenses' },
  { key: 'audit', icon: 'audit', shot: 'audit' },
  { key: 'staff', icon: 'staff', shot: 'staff' },
  { key: 'barcodes', icon: 'barcode', shot: 'label' },
  { key: 'help', icon: 'help', shot: 'help' },
  { key: 'devices', icon: 'computer', shot: 'tablet' },
  { key: 'security', icon: 'security' },
  { key: 'fbr', icon: 'taxBill', shot: 'bill' },
  { key: 'books', icon: 'ledger', shot: 'books' },
  { key: 'transfers', icon: 'transfer' },
]

/**
 * Several keys also occur in `moduleGuides`, but the entries are separate and may differ:
 * `payments` has the icon `moneyMovement` here and `wallet` there. A change in one list doesn't
 * reach the other.
 */
export const basicFeatures: Feature[] = [
  { key: 'sale', icon: 'sale', shot: 'sale' },
  { key: 'purchase', icon: 'purchase', shot: 'purchases' },
  { key: 'stock', icon: 'phone', shot: 'stock' },
  { key: 'verify', icon: 'verification', shot: 'verify' },
  { key: 'khata', icon: 'book', shot: 'khata' },
  { key: 'payments', icon: 'moneyMovement', shot: 'payments' },
  { key: 'invoices', icon: 'bill', shot: 'invoice' },
  { key: 'returns', icon: 'return' },
  { key: 'hisaab', icon: 'receipt', shot: 'hisaab' },
  { key: 'staff', icon: 'staff', shot: 'staff' },
  { key: 'imei', icon: 'imei', shot: 'history' },
  { key: 'languages', icon: 'languages' },
]

/**
 * The keys must be written exactly as in the texts, including the underscore in `held_sales`.
 * `expenses` and `installments` are in `moduleGuides` as well, with other icons.
 */
export const moduleCards: Feature[] = [
  { key: 'accessories', icon: 'accessories', shot: 'items' },
  { key: 'repairs', icon: 'repair', shot: 'repairjob' },
  { key: 'expenses', icon: 'wallet', shot: 'expenses' },
  { key: 'held_sales', icon: 'heldSale' },
  { key: 'tax', icon: 'receipt' },
  { key: 'exchange', icon: 'exchange' },
  { key: 'reports', icon: 'chart', shot: 'reports' },
  { key: 'exports', icon: 'download', shot: 'bulk' },
  { key: 'notifications', icon: 'reminder' },
  { key: 'loans', icon: 'amanat' },
  { key: 'installments', icon: 'moneyMovement' },
  { key: 'attendance', icon: 'calendar' },
  { key: 'ai', icon: 'assistant' },
]

/**
 * No entry here has a screenshot, though the type would allow one. `offline` is also in
 * `uniqueCards`, where it has one.
 */
export const extraFeatures: Feature[] = [
  { key: 'offline', icon: 'offline' },
  { key: 'fingerprint', icon: 'fingerprint' },
  { key: 'cnic', icon: 'security' },
  { key: 'whatsapp', icon: 'whatsapp' },
]

/**
 * `satisfies` checks each name against `PhoneShot`, while `as const` keeps the type down to the
 * names listed. A plain `PhoneShot[]` annotation would do the check but widen the type to all
 * phone screenshots.
 */
export const screenShots = [
  'home',
  'sale',
  'bill',
  'billcheck',
  'stock',
  'verify',
  'repairjob',
  'repairlink',
  'lending',
  'trade',
  'books',
  'items',
  'tablet',
  'audit',
  'khata',
  'history',
  'finance',
  'invoice',
  'appearance',
] as const satisfies PhoneShot[]

/**
 * Kept apart from `screenShots` because the two sets of pictures differ: `bold` and `repairs` are
 * only here, `khata` and `tablet` only there. A name in both lists, such as `home`, is checked
 * against a different type in each.
 */
export const webShots = [
  'home',
  'bold',
  'audit',
  'trade',
  'books',
  'repairs',
  'repairlab',
  'stock',
  'items',
  'finance',
  'invoice',
  'appearance',
] as const satisfies WebShot[]

/**
 * Nothing in this declaration checks the names, unlike the two lists of screenshots above. They
 * are case-sensitive and partly in camel case, such as `priceCode`, whereas the similar feature
 * key is `pricecode`; don't copy one in place of the other.
 */
export const faqTopics = [
  'android',
  'offline',
  'verify',
  'consent',
  'accessoriesOnly',
  'variants',
  'laptops',
  'reports',
  'oldBalance',
  'many',
  'foreign',
  'printers',
  'priceCode',
  'data',
  'phone',
  'scanner',
  'staff',
  'fbr',
  'branches',
] as const
