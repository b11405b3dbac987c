/*
 * Lets the signed-in user replace his password in a bottom sheet. The form keeps the three typed
 * passwords in its own state, checks them while he types, and sends only the current and the new
 * one to the server. Once the server has accepted them, a confirmation takes the place of the
 * fields, and its button calls the same handler that closes the sheet.
 */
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

/**
 * A lower limit, inclusive: "short" (5) gets the hint and blocks saving, "longer" (6) passes.
 */
const minLength = 6
/**
 * The fixed direction keeps typed passwords left to right even when the page around them runs
 * right to left.
 */
const passwordFieldProps = { type: 'password', dir: 'ltr' } as const

function PasswordForm({ onDone }: { onDone: () => void }) {
  const [currentPassword, setCurrentPassword] = useState('')
  const [newPassword, setNewPassword] = useState('')
  const [repeatedPassword, setRepeatedPassword] = useState('')
  const savePassword = useShopMutation('PUT', () => '/api/v1/me/password')

  if (savePassword.isSuccess) {
    return (
      <div className="space-y-4">
        <Alert kind="success" text="cred.saved" />
        <Button type="button" full autoFocus text="common.done" onClick={onDone} />
      </div>
    )
  }
  // The repeated password is compared here only and never sent. While it is empty no mismatch is
  // shown, but saving stays blocked, because an empty text differs from any new password that is
  // long enough.
  return (
    <Form
      onSubmit={() => savePassword.mutate({ current_password: currentPassword, new_password: newPassword })}
    >
      <Text text="cred.changeHint" tone="muted" />
      <TextField
        {...passwordFieldProps}
        label="cred.current"
        data-testid="cp-current"
        autoComplete="current-password"
        value={currentPassword}
        onChange={setCurrentPassword}
      />
      <TextField
        {...passwordFieldProps}
        label="cred.new"
        data-testid="cp-new"
        autoComplete="new-password"
        hint={newPassword && newPassword.length < minLength ? 'cred.short' : undefined}
        value={newPassword}
        onChange={setNewPassword}
      />
      <TextField
        {...passwordFieldProps}
        label="cred.confirm"
        data-testid="cp-confirm"
        autoComplete="new-password"
        error={repeatedPassword && repeatedPassword !== newPassword ? 'cred.mismatch' : undefined}
        value={repeatedPassword}
        onChange={setRepeatedPassword}
      />
      <SaveButton
        mutation={savePassword}
        data-testid="cp-save"
        disabled={!currentPassword || newPassword.length < minLength || repeatedPassword !== newPassword}
      />
    </Form>
  )
}
