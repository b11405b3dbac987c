/** The goods that a shop sells. `devices`: it sells phones or laptops. */
export interface TradeLines {
  mobiles: boolean
  laptops: boolean
  accessories: boolean
  devices: boolean
}

/**
 * Reads what a shop sells from the modules that its provider has set. `null`: the shop sells everything. The provider's own staff
 * always see the pages for laptops and accessories.
 */
export function readTradeLines(modules: string[] | null, isProvider = false): TradeLines {
  const sells = (line: string) => isProvider || !modules || modules.includes(line)
  const mobiles = !modules?.includes('no_mobiles')
  const laptops = sells('laptops')
  return { mobiles, laptops, accessories: sells('accessories'), devices: mobiles || laptops }
}
