const plain = (name: string) => name.trim().replace(/\s+/g, ' ').toLowerCase()

/** Whether a typed name is this one, whatever its capitals and blanks. */
export const isSameName = (typed: string, name: string) => plain(typed) === plain(name)
