const normalizeName = (name: string) => name.trim().replace(/\s+/g, ' ').toLowerCase()

/** Compares names, ignoring capital letters and extra blanks. */
export const isSameName = (typed: string, name: string) => normalizeName(typed) === normalizeName(name)
