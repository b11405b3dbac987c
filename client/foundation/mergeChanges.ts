/*
 * Who saves a record changes what he has touched, and nothing else. Others work on it, too: a form that sends back what it never
 * changed undoes them.
 */

const asText = (value: unknown) => JSON.stringify(value) ?? ''

/** The fields that were typed otherwise than they had been. */
export const changedFields = <Fields extends object>(typed: Fields, before: Partial<Fields>) =>
  Object.fromEntries(
    Object.entries(typed).filter(([name, value]) => asText(value) !== asText(before[name as keyof Fields])),
  ) as Partial<Fields>

/** The record as it is now, with what was touched since it was `before`. */
export const mergeFields = <Fields extends object>(typed: Fields, before: Fields, now: Fields): Fields => ({
  ...now,
  ...changedFields(typed, before),
})

/** Where another record has taken the old one's place, its rows have new keys: each gets that of the row that it was. */
export function restoreRowKeys<Row extends { key: string }>(
  now: Row[],
  before: Row[],
  likeness: (row: Row) => string,
) {
  const left = before.filter(({ key }) => !now.some((row) => row.key === key))
  return now.map((row) => {
    const at = left.findIndex((old) => likeness(old) === likeness(row))
    return at < 0 ? row : { ...row, key: left.splice(at, 1)[0]!.key }
  })
}

/** The same row by row. What was taken away, here or there, stays away. */
export function mergeRows<Row extends object>(
  typed: Row[],
  before: Row[],
  now: Row[],
  idOf: (row: Row) => string,
): Row[] {
  const find = (rows: Row[], row: Row) => rows.find((one) => idOf(one) === idOf(row))
  const kept = typed.flatMap((row) => {
    const [was, is] = [find(before, row), find(now, row)]
    if (!was) return [row]
    return is ? [mergeFields(row, was, is)] : []
  })
  return [...kept, ...now.filter((row) => !find(before, row) && !find(typed, row))]
}
