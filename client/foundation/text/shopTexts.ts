import type { TextKey } from '../../texts/index.ts'
import { tradeLines } from '../connection/session.ts'
import { dictionary, shopWords, type Texts } from './dictionary.ts'

type Replacements = Partial<Record<string, TextKey>>
/** Lets the type check find a replaced text that was renamed. */
type KnownReplacements = Partial<Record<TextKey, TextKey>>

/** Texts about phones, with the text that a shop without phones shows instead. */
const textsWithoutMobiles: Replacements = {
  'counter.phoneAndCost': 'goods.stepItems',
  'counter.search': 'goods.search',
  'purchase.chooseTitle': 'goods.chooseTitle',
  'purchase.fromDealerHint': 'goods.fromDealerHint',
} satisfies KnownReplacements
/** Texts about phones, with the text that a shop with accessories only shows instead. */
const textsWithoutDevices: Replacements = {
  'ai.hint': 'goods.askHint',
  'ai.q4': 'goods.askStock',
  'audit.hint': 'goods.audit',
  'bal.search': 'goods.billSearch',
  'bal.views.imei': 'common.all',
  'barcode.hint': 'goods.barcodes',
  'barcode.testScanHint': 'goods.testScan',
  'bill.reasonPh': 'goods.wrongItem',
  'confirm.hint': 'goods.confirmHint',
  'count.hint': 'goods.countSteps',
  'counter.addStockHint': 'goods.addStockHint',
  'counter.netCashHint': 'goods.cashHint',
  'counter.searchSold': 'goods.searchSold',
  'counter.tapPhone': 'goods.tapItem',
  'counter.whichPhone': 'goods.which',
  'home.inStock': 'goods.inStock',
  'hub.r.balances.d': 'goods.balancesReport',
  'hub.r.returns.d': 'goods.returnsReport',
  'hub.r.tally.d': 'goods.tallyReport',
  'inv.search': 'goods.billSearch',
  'old.hint': 'goods.oldHint',
  'pret.hint': 'goods.goesBack',
  'purchase.fix.partyHint': 'goods.purchaseParty',
  'purchase.noDevices': 'goods.none',
  'purchase.paidFix.hint': 'goods.purchasePaid',
  'purchase.review.hint': 'goods.reviewHint',
  'ret.homeLabel': 'goods.returned',
  'ret.reason.another_phone': 'goods.wantsAnother',
  'ret.reason.fault': 'goods.fault',
  'ret.reason.not_as_told': 'goods.notAsTold',
  'ret.sellAnother': 'goods.sellAnother',
  'ret.t.another': 'goods.tookAnother',
  'ret.x.edit': 'goods.correctReturn',
  'sale.fix.hint': 'goods.saleParty',
  'sedit.button': 'goods.editSale',
  'sedit.purchaseButton': 'goods.editPurchase',
  'tally.hint': 'goods.tallyHint',
  'tally.staffHint': 'goods.tallyStaffHint',
} satisfies KnownReplacements

/** Returns the text for a key, in the shop's own words or for the goods that it sells. */
export function findShopText(key: string): Texts | undefined {
  const { mobiles: sellsMobiles, devices: sellsUnits } = tradeLines()
  const replacementKey =
    (!sellsUnits && textsWithoutDevices[key]) || (!sellsMobiles && textsWithoutMobiles[key])
  return shopWords.get(key) ?? dictionary.get(replacementKey || key)
}
