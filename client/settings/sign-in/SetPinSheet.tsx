/*
 * Asks for the current password and a new PIN in a bottom sheet, and saves both with one request.
 * When the server accepts, the stored last login is updated, the input is cleared and the sheet
 * closes. When it refuses, none of this happens, and the user can correct what he typed.
 */
import { useState } from 'react'
import { maxPinLength, minPinLength } from '../../../contract/users/secrets.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { BottomSheet, Form, SaveButton, Text, TextField } from '../../foundation/kit/index.ts'
import { saveLastLogin } from '../../foundation/signin/lastLogin.ts'

/** Sets a PIN, with which the user can sign in faster. */
export function SetPinSheet({ open, onClose }: { open: boolean; onClose: () => void }) {
  // Held outside the BottomSheet, so the input outlives closing the sheet and is there again on
  // reopening.
  const [password, setPassword] = useState('')
  const [pin, setPin] = useState('')
  const user = useSession(({ me }) => me?.user)
  const savePin = useShopMutation('PUT', () => '/api/v1/me/pin')

  const onSuccess = () => {
    // From now on, this device asks for the PIN at the next sign-in.
    if (user) saveLastLogin({ user: { ...user, has_pin: true } })
    // Closing doesn't reset this state, so the password and the PIN would otherwise reappear the
    // next time the sheet opens.
    setPassword('')
    setPin('')
    onClose()
  }
  // The PIN field drops everything but the digits 0 to 9 and then cuts to the maximum length:
  // "12a4۵" becomes "124", and "1234567" becomes "123456".
  return (
    <BottomSheet open={open} onClose={onClose} title="pin.set">
      <Form onSubmit={() => savePin.mutate({ password, pin }, { onSuccess })}>
        <Text text="pin.setHint" tone="muted" />
        <TextField
          label="pin.current"
          help="more.pinPassword"
          type="password"
          dir="ltr"
          autoComplete="current-password"
          value={password}
          onChange={setPassword}
        />
        <TextField
          label="pin.title"
          help="more.pinNew"
          dir="ltr"
          inputMode="numeric"
          autoComplete="off"
          className="number tracking-[0.4em]"
          value={pin}
          onChange={(typedPin) => setPin(typedPin.replace(/\D/g, '').slice(0, maxPinLength))}
        />
        <SaveButton mutation={savePin} disabled={pin.length < minPinLength || !password} />
      </Form>
    </BottomSheet>
  )
}
