/**
 * A wholesaler's bill holds fifty phones alike. On paper and on screens they are one lot, where the first of them stands.
 * `sameness` is all that tells a line from others but its own number.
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
