/** The days of one of the stock's five age bands, from the shop's four limits: ≤15, 16–30 … >90. */
export function bandRange(edges: readonly number[], band: number): string {
  const [after, upTo] = [edges[band - 1], edges[band]]
  return after === undefined ? `≤${upTo}` : upTo === undefined ? `>${after}` : `${after + 1}–${upTo}`
}
