/*
 * Several users may edit a record at the same time. So a form only saves the fields that its user has changed: if it sent all
 * fields, it would undo what others have changed since.
 */

const asText = (value: unknown) => JSON.stringify(value) ?? ''

/** Returns the fields whose typed value differs from `before`. */
export const changedFields = <Fields extends object>(typed: Fields, before: Partial<Fields>) =>
  Object.fromEntries(
    Object.entries(typed).filter(([name, value]) => asText(value) !== asText(before[name as keyof Fields])),
  ) as Partial<Fields>

/** Returns the present record (`now`) with the user's own changes since `before`. */
export const mergeFields = <Fields extends object>(typed: Fields, before: Fields, now: Fields): Fields => ({
  ...now,
  ...changedFields(typed, before),
})

/**
 * Gives each row of an edited document the key of the row that it replaces, so that `mergeRows` can compare them. This is needed
 * because every edit saves new rows with new keys.
 */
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

/**
 * Returns the present rows (`now`) with the user's own changes since `before`. Rows that the user or somebody else has removed
 * stay removed.
 */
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
