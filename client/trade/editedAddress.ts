import { useLocation, useSearchParams } from 'react-router'

/** Changes the URL to the bill that has replaced the edited one. A reload then finds the draft again. */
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
