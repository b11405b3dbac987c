/**
 * Groups equal lines of a bill into lots, for example fifty equal phones. A lot is at the position of its first line. `sameness`
 * returns everything that two lines must have in common.
 */
export function groupIntoLots<Line>(
  lines: readonly Line[],
  sameness: (line: Line, at: number) => unknown,
): Line[][] {
  const lots = new Map<string, Line[]>()
  for (const [at, line] of lines.entries()) {
    const key = JSON.stringify(sameness(line, at))
    const lot = lots.get(key)
    if (lot) lot.push(line)
    else lots.set(key, [line])
  }
  return [...lots.values()]
}
