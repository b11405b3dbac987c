/** Returns the label of an age band, such as "16–30" days. `edges`: the last day of each band, except for the last band. */
export function formatAgeBand(edges: readonly number[], band: number): string {
  const [dayBefore, lastDay] = [edges[band - 1], edges[band]]
  return dayBefore === undefined
    ? `≤${lastDay}`
    : lastDay === undefined
      ? `>${dayBefore}`
      : `${dayBefore + 1}–${lastDay}`
}
