/*
 * Several users may edit a record at the same time. If a form sent all its fields, it would undo the changes of the others. So it
 * sends only the fields that its user has changed.
 */

const asText = (value: unknown) => JSON.stringify(value) ?? ''

/** Returns the fields whose typed value differs from `before`. */
export const changedFields = <Fields extends object>(typed: Fields, before: Partial<Fields>) =>
  Object.fromEntries(
    Object.entries(typed).filter(([name, value]) => asText(value) !== asText(before[name as keyof Fields])),
  ) as Partial<Fields>

/** Returns the present record (`now`) with the fields that the user has changed since `before`. */
export const mergeFields = <Fields extends object>(typed: Fields, before: Fields, now: Fields): Fields => ({
  ...now,
  ...changedFields(typed, before),
})

/**
 * When a document is edited, its rows are saved with new keys. This gives each row its old key again, so that `mergeRows` can
 * compare the rows.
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
