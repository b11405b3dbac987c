/** Returns the label of one of the five age bands of the stock, from the shop's four limits: ≤15, 16–30 … >90. */
export function bandRange(edges: readonly number[], band: number): string {
  const [after, upTo] = [edges[band - 1], edges[band]]
  return after === undefined ? `≤${upTo}` : upTo === undefined ? `>${after}` : `${after + 1}–${upTo}`
}
