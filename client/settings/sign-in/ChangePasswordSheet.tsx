import { useState } from 'react'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { Alert, BottomSheet, Button, Form, SaveButton, Text, TextField } from '../../foundation/kit/index.ts'

export const ChangePasswordSheet = ({ open, onClose }: { open: boolean; onClose: () => void }) => (
  <BottomSheet open={open} onClose={onClose} title="cred.changePassword">
    <div data-testid="change-password">
      <PasswordForm onDone={onClose} />
    </div>
  </BottomSheet>
)

const shortest = 6
const masked = { type: 'password', dir: 'ltr' } as const

function PasswordForm({ onDone }: { onDone: () => void }) {
  const [current, setCurrent] = useState('')
  const [next, setNext] = useState('')
  const [again, setAgain] = useState('')
  const write = useShopMutation('PUT', () => '/api/v1/me/password')

  if (write.isSuccess) {
    return (
      <div className="space-y-4">
        <Alert kind="success" text="cred.saved" />
        <Button type="button" full autoFocus text="common.done" onClick={onDone} />
      </div>
    )
  }
  return (
    <Form onSubmit={() => write.mutate({ current_password: current, new_password: next })}>
      <Text text="cred.changeHint" tone="muted" />
      <TextField
        {...masked}
        label="cred.current"
        data-testid="cp-current"
        autoComplete="current-password"
        value={current}
        onChange={setCurrent}
      />
      <TextField
        {...masked}
        label="cred.new"
        data-testid="cp-new"
        autoComplete="new-password"
        hint={next && next.length < shortest ? 'cred.short' : undefined}
        value={next}
        onChange={setNext}
      />
      <TextField
        {...masked}
        label="cred.confirm"
        data-testid="cp-confirm"
        autoComplete="new-password"
        error={again && again !== next ? 'cred.mismatch' : undefined}
        value={again}
        onChange={setAgain}
      />
      <SaveButton
        write={write}
        data-testid="cp-save"
        disabled={!current || next.length < shortest || again !== next}
      />
    </Form>
  )
}
