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
        // Ignore the key if the field has already handled it, for example by adding the typed entry to a list.
        if (event.isDefaultPrevented()) return
        // While the submit button is disabled, the browser silently ignores Enter. Tell users of screen readers why nothing
        // happens.
        const disabledSubmit = form.current!.querySelector('[type=submit]:disabled:not([aria-busy])')
        if (key === 'Enter' && target instanceof HTMLInputElement && disabledSubmit)
          announceToScreenReader('field.missing')
      }}
      onSubmit={(event) => {
        // Prevent the browser's own submit, which would reload the page.
        event.preventDefault()
        onSubmit()
      }}
    >
      {children}
    </form>
  )
}

/** The state of a request, as `useShopMutation` returns it. */
export interface MutationState {
  isPending: boolean
  error: unknown
}

interface SaveProps extends Partial<ComponentProps<typeof Button>> {
  mutation: MutationState
}

/**
 * The save button of a form. With `onClick`, it calls that function instead of submitting the form. If saving fails, the error is
 * shown above the button.
 */
export const SaveButton = ({ mutation, text = 'common.save', ...button }: SaveProps) => (
  <>
    <ErrorNote error={mutation.error} />
    <Button
      type={button.onClick ? 'button' : 'submit'}
      full
      text={text}
      loading={mutation.isPending}
      {...button}
    />
  </>
)
