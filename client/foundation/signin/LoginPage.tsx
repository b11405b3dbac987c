import { Fingerprint, LockKeyhole } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Link } from 'react-router'
import { minPinLength } from '../../../contract/users/secrets.ts'
import { useOutbox } from '../connection/outbox.ts'
import { ApiError, apiPost } from '../connection/requests.ts'
import { countUnsavedItems } from '../drafts.ts'
import { isValidPhone, phoneForApi } from '../format/phones.ts'
import { Alert, Button, Form, PhoneField, SegmentedChoice, Text, TextField } from '../kit/index.ts'
import { withValues } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { AuthLayout } from './AuthLayout.tsx'
import { completeSignIn, useAttempt } from './attempt.ts'
import { ForgotPasswordSheet } from './ForgotPasswordSheet.tsx'
import { fingerprintLogin, fingerprintOn } from './fingerprint.ts'
import { clearLastLogin, readLastLogin } from './lastLogin.ts'
import { PinPad } from './PinPad.tsx'
import { TextButton } from './TextButton.tsx'

type Mode = 'password' | 'pin'

export function LoginPage() {
  const lastLogin = readLastLogin()
  const [mode, setMode] = useState<Mode>(lastLogin?.hasPin ? 'pin' : 'password')
  const [phone, setPhone] = useState(lastLogin?.phone ?? '')
  const [password, setPassword] = useState('')
  const [pin, setPin] = useState('')
  const [isForgotSheetOpen, setForgotSheetOpen] = useState(false)
  const { busy, message, setMessage, attempt } = useAttempt('auth.noServer')

  const changeMode = (newMode: Mode) => {
    setMode(newMode)
    setMessage(null)
  }
  async function submit() {
    if (!isValidPhone(phone)) return setMessage('auth.badPhone')
    const path = mode === 'pin' ? 'pin-login' : 'login'
    const credentials = { phone: phoneForApi(phone), ...(mode === 'pin' ? { pin } : { password }) }
    const isSignedIn = await attempt(async () => {
      try {
        completeSignIn(await apiPost(`/api/v1/auth/${path}`, credentials, { auth: false }))
      } catch (error) {
        // The server refuses a PIN on a device that is new to the user. Show the password field and the reason instead.
        if (error instanceof ApiError && error.code === 'pin_elsewhere') setMode('password')
        throw error
      }
    })
    if (!isSignedIn) setPin('')
  }
  const changeAccount = () => {
    clearLastLogin()
    setPhone('')
    changeMode('password')
  }

  const phoneField = (
    <PhoneField label="auth.phone" value={phone} onChange={setPhone} required autoComplete="username" />
  )
  const errorAlert = message && <Alert text={message} />
  const fingerprintButton = fingerprintOn() && (
    <Button
      variant="secondary"
      full
      icon={<Fingerprint />}
      text="fp.loginWith"
      disabled={busy}
      onClick={() => attempt(async () => completeSignIn(await fingerprintLogin()), 'fp.refused')}
      type="button"
    />
  )

  return (
    <AuthLayout title={mode === 'pin' ? 'pin.title' : 'auth.login'}>
      <Form onSubmit={submit}>
        <div className="flex flex-col gap-3 wide:gap-4">
          <UnsavedWorkNotes />
          <SegmentedChoice
            options={[
              { value: 'password', text: 'auth.byPassword' },
              { value: 'pin', text: 'auth.byPin' },
            ]}
            value={mode}
            onChange={changeMode}
          />
          {mode === 'password' ? (
            <>
              {fingerprintButton && (
                <>
                  {fingerprintButton}
                  <Text text="fp.orPassword" size="sm" align="center" tone="muted" />
                </>
              )}
              {phoneField}
              <TextField
                label="auth.password"
                type="password"
                dir="ltr"
                autoComplete="current-password"
                required
                value={password}
                onChange={setPassword}
              />
              {errorAlert}
              <Button type="submit" text="auth.login" full loading={busy} />
              <div className="flex flex-wrap items-center justify-between gap-x-2">
                <Link to="/welcome" className="flex min-h-11 items-center">
                  <Text text="landing.about" tone="emerald-deep" />
                </Link>
                <TextButton text="auth.forgot" onClick={() => setForgotSheetOpen(true)} />
              </div>
            </>
          ) : (
            <>
              <PinOwner phone={phone} phoneField={phoneField} />
              <PinPad pin={pin} onChange={setPin} autoFocus={lastLogin !== null} />
              {errorAlert}
              <Button
                type="submit"
                text="common.next"
                full
                loading={busy}
                disabled={pin.length < minPinLength}
                // Keep the focus in the PIN field, for another try.
                onMouseDown={(event) => event.preventDefault()}
              />
              {fingerprintButton}
              <div className="flex flex-wrap items-center justify-between gap-x-2">
                <TextButton text="pin.forgot" onClick={() => changeMode('password')} />
                {lastLogin && <TextButton text="pin.otherAccount" onClick={changeAccount} />}
              </div>
            </>
          )}
        </div>
      </Form>
      <ForgotPasswordSheet
        open={isForgotSheetOpen}
        onClose={() => setForgotSheetOpen(false)}
        phone={phone}
        setPhone={setPhone}
      />
    </AuthLayout>
  )
}

/** Says what waits on this device until its user signs in again. */
function UnsavedWorkNotes() {
  const waitingWrites = useOutbox(({ queue }) => queue)
  // The sign-in may have ended without a warning, for example because the password was changed.
  const [unsavedItemCount] = useState(countUnsavedItems)
  return (
    <>
      {waitingWrites.length > 0 && (
        <Text
          text={withValues('offline.loginToSend', {
            n: waitingWrites.length,
            who: [...new Set(waitingWrites.map(({ userName = '?' }) => userName))].join(', '),
          })}
          tone="payable"
        />
      )}
      {unsavedItemCount > 0 && (
        <Text text={withValues('opening.notSaved', { n: unsavedItemCount })} tone="payable" />
      )}
    </>
  )
}

/** Shows whose PIN is asked for: the last user of this device, or a field for the phone number. */
function PinOwner({ phone, phoneField }: { phone: string; phoneField: ReactNode }) {
  const { cls } = useUiLanguage()
  const lastLogin = readLastLogin()
  return (
    <div className="flex items-center gap-3">
      <span className="grid size-11 shrink-0 place-items-center rounded-full bg-emerald-tint text-emerald-deep">
        <LockKeyhole size={20} />
      </span>
      {lastLogin && phoneForApi(phone) === phoneForApi(lastLogin.phone) ? (
        <div className="min-w-0">
          <p className={`one-line font-bold ${cls('lg')}`}>
            <bdi>{lastLogin.name}</bdi>
          </p>
          <p className="number w-fit text-sm text-muted">{lastLogin.phone}</p>
        </div>
      ) : (
        <div className="min-w-0 flex-1">{phoneField}</div>
      )}
    </div>
  )
}
