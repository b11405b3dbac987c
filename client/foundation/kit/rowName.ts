import { createContext, useContext, useId } from 'react'

/** The ids of what names a row, a card or the head of a section, for the buttons in it. */
export const RowName = createContext<string | undefined>(undefined)

/**
 * What every button of the kit takes over: "Edit" is heard as "Edit Usman Ghani", not forty times alone. The word that it
 * shows comes first, for those who speak to their phone.
 */
export function useNameInRow() {
  const id = useId()
  const row = useContext(RowName)
  return row && { id, 'aria-labelledby': `${id} ${row}` }
}
