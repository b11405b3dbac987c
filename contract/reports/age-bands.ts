/** Returns the label of an age band, such as "16–30" days. `edges`: the last day of each band, except for the last band. */
export function formatAgeBand(edges: readonly number[], band: number): string {
  const [after, upTo] = [edges[band - 1], edges[band]]
  return after === undefined ? `≤${upTo}` : upTo === undefined ? `>${after}` : `${after + 1}–${upTo}`
}
