import type { TextKey } from '../../texts/index.ts'
import { tradeLines } from '../connection/session.ts'
import { dictionary, shopWords, type Texts } from './dictionary.ts'

type Replacements = Partial<Record<string, TextKey>>

/** Texts about phones, with the text that a shop without phones shows instead. */
const textsWithoutMobiles: Replacements = {
  'counter.phoneAndCost': 'goods.stepItems',
  'counter.search': 'goods.search',
  'purchase.chooseTitle': 'goods.chooseTitle',
  'purchase.fromDealerHint': 'goods.fromDealerHint',
}
/** Texts about phones, with the text that a shop with accessories only shows instead. */
const textsWithoutDevices: Replacements = {
  'counter.addStockHint': 'goods.addStockHint',
  'counter.searchSold': 'goods.searchSold',
  'counter.tapPhone': 'goods.tapItem',
  'counter.whichPhone': 'goods.which',
  'home.inStock': 'goods.inStock',
  'purchase.noDevices': 'goods.none',
  'ret.homeLabel': 'goods.returned',
}

/** Returns the text for a key, in the shop's own words or for the goods that it sells. */
export function findShopText(key: string): Texts | undefined {
  const { mobiles: sellsMobiles, devices: sellsUnits } = tradeLines()
  const replacementKey =
    (!sellsUnits && textsWithoutDevices[key]) || (!sellsMobiles && textsWithoutMobiles[key])
  return shopWords.get(key) ?? dictionary.get(replacementKey || key)
}
