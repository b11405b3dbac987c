import { createContext } from 'react'

/** The id of the title of the row in which something stands: a pencil is heard with whom it edits, not forty times alone. */
export const RowName = createContext<string | undefined>(undefined)
