const normalizeName = (name: string) => name.trim().replace(/\s+/g, ' ').toLowerCase()

/** Compares names, ignoring capital letters and extra blanks. */
export const isSameName = (typedName: string, name: string) =>
  normalizeName(typedName) === normalizeName(name)
