/*
 * Several users may edit a record at the same time. If a form sent all its fields, it would undo the changes of the others. So it
 * sends only the fields that its user has changed.
 */

const serialize = (value: unknown) => JSON.stringify(value) ?? ''

/** Returns the fields whose typed value differs from `base`. */
export const changedFields = <Fields extends object>(mine: Fields, base: Partial<Fields>) =>
  Object.fromEntries(
    Object.entries(mine).filter(
      ([name, value]) => serialize(value) !== serialize(base[name as keyof Fields]),
    ),
  ) as Partial<Fields>

/** Returns the present record (`theirs`) with the fields that the user has changed since `base`. */
export const mergeFields = <Fields extends object>(mine: Fields, base: Fields, theirs: Fields): Fields => ({
  ...theirs,
  ...changedFields(mine, base),
})

/**
 * When a document is edited, its rows are saved with new keys. This gives each row its old key again, so that `mergeRows` can
 * compare the rows.
 */
export function restoreRowKeys<Row extends { key: string }>(
  theirs: Row[],
  base: Row[],
  contentOf: (row: Row) => string,
) {
  const unmatchedRows = base.filter(({ key }) => !theirs.some((row) => row.key === key))
  return theirs.map((row) => {
    const index = unmatchedRows.findIndex((baseRow) => contentOf(baseRow) === contentOf(row))
    return index < 0 ? row : { ...row, key: unmatchedRows.splice(index, 1)[0]!.key }
  })
}

/**
 * Returns the present rows (`theirs`) with the user's own changes since `base`. Rows that the user or somebody else has removed
 * stay removed.
 */
export function mergeRows<Row extends object>(
  mine: Row[],
  base: Row[],
  theirs: Row[],
  idOf: (row: Row) => string,
): Row[] {
  const findSameRow = (rows: Row[], row: Row) => rows.find((candidate) => idOf(candidate) === idOf(row))
  const mergedRows = mine.flatMap((row) => {
    const [baseRow, theirRow] = [findSameRow(base, row), findSameRow(theirs, row)]
    if (!baseRow) return [row]
    return theirRow ? [mergeFields(row, baseRow, theirRow)] : []
  })
  return [...mergedRows, ...theirs.filter((row) => !findSameRow(base, row) && !findSameRow(mine, row))]
}
