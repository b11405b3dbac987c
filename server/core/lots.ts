/** Groups the equal lines of a bill into lots. Lines are equal if `lotKeyOf` returns the same for them. */
export function groupIntoLots<Line>(
  lines: readonly Line[],
  lotKeyOf: (line: Line, index: number) => unknown,
): Line[][] {
  const lots = new Map<string, Line[]>()
  for (const [index, line] of lines.entries()) {
    const lotKey = JSON.stringify(lotKeyOf(line, index))
    const lot = lots.get(lotKey)
    if (lot) lot.push(line)
    else lots.set(lotKey, [line])
  }
  return [...lots.values()]
}
