/** Groups the equal lines of a bill into lots. Lines are equal if `sameness` returns the same for them. */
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
