import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react'
import { announceToScreenReader } from '../text/screenReader.ts'
import { Button } from './Button.tsx'
import { focusFirstField } from './firstField.ts'
import { ErrorNote } from './LoadState.tsx'

interface FormProps {
  onSubmit: () => unknown
  /** At a desk its first field takes the focus, unless it is only a small part of its page. */
  focus?: boolean
  testid?: string
  children: ReactNode
}

/** Fields that are sent together: by the form's last button, or by the Enter key in any of them. */
export function Form({ onSubmit, focus = true, testid, children }: FormProps) {
  const form = useRef<HTMLFormElement>(null)
  useEffect(() => {
    if (focus) focusFirstField(form.current!)
  }, [focus])
  return (
    <form
      ref={form}
      data-testid={testid}
      className="flex flex-col gap-4"
      onKeyDown={(event) => {
        const { key, target } = event
        // In a search it looks for its match.
        if (event.isDefaultPrevented()) return
        // The browser does nothing then, without a word.
        const isOff = form.current!.querySelector('[type=submit]:disabled:not([aria-busy])')
        if (key === 'Enter' && target instanceof HTMLInputElement && isOff)
          announceToScreenReader('field.missing')
      }}
      onSubmit={(event) => {
        // Else the browser would load the page anew.
        event.preventDefault()
        onSubmit()
      }}
    >
      {children}
    </form>
  )
}

/** As much of a `useShopMutation` as a button needs to know. */
export interface Write {
  isPending: boolean
  error: unknown
}

interface SaveProps extends Partial<ComponentProps<typeof Button>> {
  write: Write
}

/** Sends its form, or does what `onClick` says. Above it stands why the last try failed. */
export const SaveButton = ({ write, text = 'common.save', ...button }: SaveProps) => (
  <>
    <ErrorNote error={write.error} />
    <Button
      type={button.onClick ? 'button' : 'submit'}
      full
      text={text}
      loading={write.isPending}
      {...button}
    />
  </>
)
