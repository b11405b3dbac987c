import { adaptToGoods, type NonPhoneGoods } from '../../../contract/words/other-goods.ts'
import type { TextKey } from '../../texts/index.ts'
import { tradeLines } from '../connection/session.ts'
import { dictionary, shopWords, type Texts } from './dictionary.ts'

/* Decides which texts are adapted to a shop that sells no phones. `contract/words/other-goods.ts` does the replacing. */

/**
 * Texts in which "phone" doesn't mean the shop's goods, but for example a phone number. A shop that sells no phones sees them
 * unchanged.
 */
const unrelatedKeysPattern =
  /^(acc|admin|app|appLink|auth|biz|control|cred|devcat|devx\.problem|docShare|fbr|fguide|field|fp|inst|landing|lib|locked|logins|look|more|notif|offline|otp|party|pguide|pin|pkg|printers(?!\.kindHint)|prov|ptachk|sec|settings|site|staff)\.|^(barcode\.typeNote|stock\.(kind|countBy)\.phone|wa\.pastePh)$/

/**
 * Help notes in which "phone" doesn't mean the shop's goods. A shop that sells no phones sees them unchanged, and also the notes
 * that name a phone model (`phoneModelPattern`).
 */
const phoneNotesPattern =
  /^help\.((admin|biz|cred|fbr|imei|locked|logins|look|provider|pta|ptachk|sec|tid)\.|settings\.(?!age|highValue|lowMargin|bypass)|barcode\.type|device\.lockItem|items\.(compatible|library|taxRate\.body)|more\.(app|fingerprint|tile\.(pin|security))|staff\.pin|stock\.verify\.egadget|wa\.(enter|page))/
const phoneModelPattern =
  /iPhone|Redmi|Galaxy|Samsung|Tecno|Infinix|Oppo|Vivo|Spark|\bA\d\d\b|آئی ?فون|ریڈ ?می|سام ?سنگ|گلیکسی|انفنکس|ٹیکنو|اوپو|ویوو/i

/** Texts about phones that the shop had earlier. They keep the word "phone", even if the shop now sells only accessories. */
const formerPhonesPattern =
  /^(audit|counter|ov|ret\.t)\.phones(Sold|Bought)?$|^audit\.(journey\.|(stock|udhaar\.phones)$)|^ret\.(ovN|t\.soldAndReturned)$|^unit\.|^help\.ov\.alerts\.|^help\.party\.(units|other\.|j\.(soldTo|boughtFrom|profitOnSourced)\.)|^help\.sale\.(fixCustomer|fixReason|returnReason)\.|^help\.audit\.(overview\.(alert|att\.idChecks|stock)\.|trade\.(bought|purchaseSeries|bySupplier)|udhaar\.phones|reports\.s\.suppliers)\./

type ReplacementKeys = Partial<Record<TextKey | `help.${string}`, TextKey | `help.${string}`>>

/** Texts for which a shop without phones shows another text. */
const keysWithoutMobiles: ReplacementKeys = {
  'counter.search': 'goods.search',
  'purchase.chooseTitle': 'goods.chooseTitle',
  'purchase.fromDealerHint': 'goods.fromDealerHint',
  'counter.phoneAndCost': 'goods.stepItems',
  'counter.phoneName': 'goods.repairName',
  'help.report.typeLock.body': 'goods.locksNote',
}
const keysWithoutDevices: ReplacementKeys = {
  'audit.prefs.hint': 'goods.auditLimits',
  'ai.hint': 'goods.assistantHint',
  'barcode.backfillResult': 'goods.gotBarcode',
  'count.steps': 'goods.countHint',
  'counter.addStockHint': 'goods.addStockHint',
  'counter.search': 'goods.searchItems',
  'counter.tapPhone': 'goods.tapItem',
  'home.inStock': 'goods.inStock',
  'purchase.noDevices': 'goods.none',
  'purchase.fix.partyHint': 'goods.fixPartyHint',
  'ret.homeLabel': 'goods.returned',
  'help.audit.body': 'goods.auditNote',
  'help.audit.fullReport.body': 'goods.auditReport',
  'help.audit.reports.s.summary.body': 'goods.summaryNote',
  'help.common.asOf.body': 'goods.asOfNote',
  'help.counter.glance.inStock.body': 'goods.inStockNote',
  'help.counter.reports.body': 'goods.reportsNote',
  'help.counter.search.body': 'goods.searchNote',
  'help.counter.search.example': 'goods.searchExample',
  'help.more.group.daily.example': 'help.more.tile.returnJob.example',
  'help.more.group.stock.body': 'help.more.tile.accessories.body',
  'help.more.group.stock.example': 'help.more.tile.accessories.example',
  'help.more.tile.addStock.body': 'goods.addStockNote',
  'rules.belowAsking': 'goods.belowMinimum',
  'rules.hint': 'goods.rulesHint',
  'help.notif.dailyReport.body': 'goods.nightReport',
  'help.party.detail.body': 'goods.personNote',
  'help.party.detail.example': 'help.party.statement.example',
  'help.purchase.fixParty.body': 'goods.fixPartyNote',
  'help.purchase.fixReason.body': 'goods.fixReasonNote',
  'help.purchase.fromDealer.body': 'goods.fromDealerHint',
  'help.purchase.fromDealer.example': 'help.purchase.items.example',
  'help.purchase.review.body': 'goods.reviewNote',
  'help.purchase.review.example': 'help.purchase.packUnit.example',
  'help.purchase.source.body': 'help.purchase.dealer.body',
  'help.purchase.source.example': 'help.purchase.dealer.example',
  'help.ret.home.body': 'goods.returnedNote',
  'help.report.tab.estimate.body': 'counter.estimateNote',
  'help.report.tab.estimate.example': 'help.report.next7.example',
  'help.settings.auditPrefs.body': 'goods.auditLimits',
  'help.settings.auditPrefs.example': 'help.settings.topShare.example',
  'help.settings.rules.body': 'goods.rulesNote',
  'help.settings.rules.example': 'help.items.minPrice.example',
  'help.settings.rulesBelow.title': 'goods.belowMinimum',
  'help.settings.rulesBelow.example': 'help.sale.belowMin.example',
  'help.transfer.page.body': 'goods.transferNote',
  'help.transfer.page.example': 'help.transfer.items.example',
}

// Cache the adapted texts, because every screen reads its texts again each time it is drawn.
const adaptedTexts = { laptops: new WeakMap<Texts, Texts>(), items: new WeakMap<Texts, Texts>() }

function findAdaptedText(key: string, goods: NonPhoneGoods): Texts | undefined {
  const texts = dictionary.get(key)
  if (!texts || unrelatedKeysPattern.test(key)) return texts
  if (
    key.startsWith('help.') &&
    (phoneNotesPattern.test(key) || phoneModelPattern.test(`${texts.en} ${texts.roman} ${texts.ur}`))
  )
    return texts
  // These help texts explain limits that the audit applies only to phones and laptops, so they keep the word "phone".
  if (goods === 'items' && key.startsWith('help.settings.')) return texts
  const cachedTexts = adaptedTexts[goods]
  if (!cachedTexts.has(texts)) cachedTexts.set(texts, adaptToGoods(texts, goods))
  return cachedTexts.get(texts)
}

/** Returns a text without the word "phone", for goods such as a cable or a laptop, even if the shop sells phones, too. */
export const nonPhoneText = (key: TextKey): Texts => findAdaptedText(key, 'items')!

/** Returns the text for a key in the shop's own words, or adapted to the goods that the shop sells. */
export function findShopText(key: string): Texts | undefined {
  if (shopWords.has(key)) return shopWords.get(key)
  const { mobiles, devices } = tradeLines()
  if (mobiles) return dictionary.get(key)
  const replacementKey =
    (!devices && keysWithoutDevices[key as TextKey]) || keysWithoutMobiles[key as TextKey]
  if (replacementKey || (!devices && formerPhonesPattern.test(key)))
    return dictionary.get(replacementKey ?? key)
  return findAdaptedText(key, devices ? 'laptops' : 'items')
}
