import { useLocation, useSearchParams } from 'react-router'

/** Once another bill has taken the place of the edited one, the address names that: by it a reload finds the draft again. */
export function useEditedAddress() {
  const { state } = useLocation()
  const [, setParams] = useSearchParams()
  return (id: string) =>
    setParams(
      (current) => {
        const next = new URLSearchParams(current)
        next.set('replace', id)
        return next
      },
      { replace: true, state },
    )
}
