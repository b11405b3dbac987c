import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react'
import { announceToScreenReader } from '../text/screenReader.ts'
import { Button } from './Button.tsx'
import { focusFirstField } from './firstField.ts'
import { ErrorNote } from './LoadState.tsx'

interface FormProps {
  onSubmit: () => unknown
  /** On a computer, the first field gets the focus. Set `false` for a form that is only a small part of its page. */
  focus?: boolean
  testid?: string
  children: ReactNode
}

/** A form that is submitted by its last button, or by Enter in any field. */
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
        // In a search field, Enter has another effect.
        if (event.isDefaultPrevented()) return
        // The browser ignores Enter silently if the submit button is disabled.
        const isOff = form.current!.querySelector('[type=submit]:disabled:not([aria-busy])')
        if (key === 'Enter' && target instanceof HTMLInputElement && isOff)
          announceToScreenReader('field.missing')
      }}
      onSubmit={(event) => {
        // Otherwise the browser would reload the page.
        event.preventDefault()
        onSubmit()
      }}
    >
      {children}
    </form>
  )
}

/** The part of a `useShopMutation` that a button needs. */
export interface Write {
  isPending: boolean
  error: unknown
}

interface SaveProps extends Partial<ComponentProps<typeof Button>> {
  write: Write
}

/** Submits its form, or calls `onClick`. The error of the last try is shown above it. */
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
