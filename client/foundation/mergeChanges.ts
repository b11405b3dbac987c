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
