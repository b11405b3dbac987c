import type { ComponentProps, ReactNode } from 'react'
import { Button } from './Button.tsx'
import { ErrorNote } from './LoadState.tsx'

interface FormProps {
  onSubmit: () => unknown
  children: ReactNode
}

/** Fields that are sent together: by the form's last button, or by the Enter key in any of them. */
export const Form = ({ onSubmit, children }: FormProps) => (
  <form
    className="flex flex-col gap-4"
    onSubmit={(event) => {
      // Else the browser would load the page anew.
      event.preventDefault()
      onSubmit()
    }}
  >
    {children}
  </form>
)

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
