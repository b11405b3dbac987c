/** The goods that a shop sells. `devices`: it sells phones or laptops. */
export interface TradeLines {
  mobiles: boolean
  laptops: boolean
  accessories: boolean
  devices: boolean
}

/** Reads what a shop sells from the modules that its provider has set. `null`: the shop sells everything. */
export function readTradeLines(modules: string[] | null): TradeLines {
  const sells = (line: string) => !modules || modules.includes(line)
  const mobiles = !modules?.includes('no_mobiles')
  const laptops = sells('laptops')
  return { mobiles, laptops, accessories: sells('accessories'), devices: mobiles || laptops }
}
