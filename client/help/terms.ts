import type { ReactElement } from 'react'

/*
 * The type of all help terms, derived from the English help texts. It makes the type check refuse a "?" button without a text.
 * Only types are imported, so the texts aren't bundled. A test checks that the other languages have the same texts.
 */

/** The path of a help text: `udhaar`, `common.phone`, `items.r.low`. */
export type HelpTerm = Terms<Topics>

/** The ends of all terms that start with a prefix. For `report.tab.`, these are `profit`, `top` and so on. */
export type HelpTermSuffix<Prefix extends string, Term = HelpTerm> = Term extends `${Prefix}${infer Name}` ? Name : never

/** The `help` property of fields and pages: a term for a "?" button, or an element to show instead. */
export type Help = HelpTerm | ReactElement | null | false | undefined

// A help text may contain further ones.
type Terms<Node> = {
  [Key in keyof Node & string]: Node[Key] extends string
    ? never
    : (Node[Key] extends { body: string } ? Key : never) | `${Key}.${Terms<Node[Key]>}`
}[keyof Node & string]

interface Topics {
  accounts: typeof import('./en/accounts.json')
  acct: typeof import('./en/acct.json')
  admin: typeof import('./en/admin.json')
  asking: typeof import('./en/asking.json')
  audit: typeof import('./en/audit.json')
  bal: typeof import('./en/bal.json')
  barcode: typeof import('./en/barcode.json')
  biz: typeof import('./en/biz.json')
  books: typeof import('./en/books.json')
  bulk: typeof import('./en/bulk.json')
  catalogue: typeof import('./en/catalogue.json')
  cheque: typeof import('./en/cheque.json')
  common: typeof import('./en/common.json')
  cost: typeof import('./en/cost.json')
  counter: typeof import('./en/counter.json')
  cred: typeof import('./en/cred.json')
  cut: typeof import('./en/cut.json')
  device: typeof import('./en/device.json')
  dl: typeof import('./en/dl.json')
  dsheet: typeof import('./en/dsheet.json')
  exchange: typeof import('./en/exchange.json')
  expense: typeof import('./en/expense.json')
  fbr: typeof import('./en/fbr.json')
  gl: typeof import('./en/gl.json')
  hub: typeof import('./en/hub.json')
  idcheck: typeof import('./en/idcheck.json')
  imei: typeof import('./en/imei.json')
  inHand: typeof import('./en/inHand.json')
  inst: typeof import('./en/inst.json')
  invoices: typeof import('./en/invoices.json')
  items: typeof import('./en/items.json')
  khata: typeof import('./en/khata.json')
  label: typeof import('./en/label.json')
  lending: typeof import('./en/lending.json')
  loan: typeof import('./en/loan.json')
  locked: typeof import('./en/locked.json')
  logins: typeof import('./en/logins.json')
  look: typeof import('./en/look.json')
  many: typeof import('./en/many.json')
  more: typeof import('./en/more.json')
  notif: typeof import('./en/notif.json')
  old: typeof import('./en/old.json')
  opening: typeof import('./en/opening.json')
  ov: typeof import('./en/ov.json')
  party: typeof import('./en/party.json')
  pay: typeof import('./en/pay.json')
  payment: typeof import('./en/payment.json')
  picker: typeof import('./en/picker.json')
  plist: typeof import('./en/plist.json')
  pret: typeof import('./en/pret.json')
  price: typeof import('./en/price.json')
  profit: typeof import('./en/profit.json')
  provider: typeof import('./en/provider.json')
  pta: typeof import('./en/pta.json')
  ptachk: typeof import('./en/ptachk.json')
  purchase: typeof import('./en/purchase.json')
  remittance: typeof import('./en/remittance.json')
  repair: typeof import('./en/repair.json')
  report: typeof import('./en/report.json')
  reserve: typeof import('./en/reserve.json')
  ret: typeof import('./en/ret.json')
  rlab: typeof import('./en/rlab.json')
  rstatus: typeof import('./en/rstatus.json')
  rwho: typeof import('./en/rwho.json')
  sale: typeof import('./en/sale.json')
  sec: typeof import('./en/sec.json')
  sedit: typeof import('./en/sedit.json')
  settings: typeof import('./en/settings.json')
  staff: typeof import('./en/staff.json')
  stock: typeof import('./en/stock.json')
  tally: typeof import('./en/tally.json')
  tid: typeof import('./en/tid.json')
  transfer: typeof import('./en/transfer.json')
  trend: typeof import('./en/trend.json')
  udhaar: typeof import('./en/udhaar.json')
  void: typeof import('./en/void.json')
  wa: typeof import('./en/wa.json')
  warranty: typeof import('./en/warranty.json')
}
