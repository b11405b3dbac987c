import { createContext, useContext, useId } from 'react'

/** The ids of the elements that name the surrounding row, card or section, for the buttons inside it. */
export const LabelledByContext = createContext<string | undefined>(undefined)

/**
 * Adds the row's name to a button's name for screen readers: "Edit Usman Ghani" instead of forty times "Edit". The visible text
 * comes first, for voice control.
 */
export function useAriaLabelledBy() {
  const id = useId()
  const rowLabelIds = useContext(LabelledByContext)
  return rowLabelIds && { id, 'aria-labelledby': `${id} ${rowLabelIds}` }
}
