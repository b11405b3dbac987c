import { useState } from 'react'
import { minPasswordLength } from '../../../contract/users/secrets.ts'
import { apiPost } from '../connection/requests.ts'
import { useSession } from '../connection/session.ts'
import { isValidPhone, phoneForApi } from '../format/phones.ts'
import { Alert, BottomSheet, Button, Form, PhoneField, Text, TextField } from '../kit/index.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { isCodeExpired, useAttempt } from './attempt.ts'
import { CodeField } from './CodeField.tsx'
import { TextButton } from './TextButton.tsx'

interface Props {
  open: boolean
  onClose: () => void
  /** The phone number, which this sheet shares with the login screen. */
  phone: string
  setPhone: (phone: string) => void
}

export function ForgotPasswordSheet({ open, onClose, ...phoneProps }: Props) {
  // The steps are unmounted when the sheet closes, so that it always starts from the beginning.
  return (
    <BottomSheet open={open} onClose={onClose} title="auth.forgotTitle">
      <ResetSteps {...phoneProps} onDone={onClose} />
    </BottomSheet>
  )
}

type RequestRecipient = 'admin' | 'owner' | 'none'

/** The steps of a reset: the phone number, the code that was sent to it, and the new password. */
function usePasswordReset(phone: string, onDone: () => void) {
  const { ur } = useUiLanguage()
  const [codeSent, setCodeSent] = useState(false)
  const [code, setCode] = useState('')
  const [codeToken, setCodeToken] = useState<string>()
  const [password, setPassword] = useState('')
  const [cannotSendCodes, setCannotSendCodes] = useState(false)
  const [helpRequest, setHelpRequest] = useState<{ phone: string; recipient: RequestRecipient }>()
  const { busy, message, attempt } = useAttempt('auth.requestFailed')

  const account = { phone: phoneForApi(phone) }
  const recipient = helpRequest?.phone === account.phone ? helpRequest.recipient : undefined
  const setRecipient = (recipient: RequestRecipient) => setHelpRequest({ phone: account.phone, recipient })
  const anonymousOptions = { auth: false }

  const sendCode = () =>
    attempt(async () => {
      const { delivery } = await apiPost(
        '/api/v1/auth/otp/send',
        { ...account, purpose: 'reset', lang: ur ? 'ur' : 'en' },
        anonymousOptions,
      )
      if (delivery === 'unknown') setRecipient('none')
      else if (delivery === 'none') setCannotSendCodes(true)
      else {
        setCodeSent(true)
        setCode('')
      }
    })
  const confirmCode = () =>
    attempt(async () => {
      const { otp_token } = await apiPost(
        '/api/v1/auth/otp/verify',
        { ...account, purpose: 'reset', code: code.trim() },
        anonymousOptions,
      )
      setCodeToken(otp_token)
    })
  const savePassword = () =>
    attempt(async () => {
      const { tokens, me } = await apiPost(
        '/api/v1/auth/reset-password',
        { ...account, otp_token: codeToken ?? '', password },
        anonymousOptions,
      ).catch((error) => {
        if (isCodeExpired(error)) setCodeToken(undefined)
        throw error
      })
      useSession.getState().setSession(tokens, me)
      onDone()
    })
  const requestHelp = () =>
    attempt(async () => setRecipient((await apiPost('/api/v1/auth/forgot', account, anonymousOptions)).to))

  return {
    busy,
    errorAlert: message && <Alert text={message} />,
    codeSent,
    codeToken,
    codeField: { value: code, onChange: setCode },
    passwordField: { value: password, onChange: setPassword },
    cannotSendCodes,
    recipient,
    sendCode,
    confirmCode,
    savePassword,
    requestHelp,
  }
}

interface StepProps extends Pick<Props, 'phone' | 'setPhone'> {
  passwordReset: ReturnType<typeof usePasswordReset>
}

function ResetSteps({ onDone, ...phoneProps }: Pick<Props, 'phone' | 'setPhone'> & { onDone: () => void }) {
  const passwordReset = usePasswordReset(phoneProps.phone, onDone)
  if (passwordReset.codeToken) return <PasswordStep passwordReset={passwordReset} />
  if (passwordReset.codeSent) return <CodeStep phone={phoneProps.phone} passwordReset={passwordReset} />
  return <PhoneStep {...phoneProps} passwordReset={passwordReset} />
}

function PhoneStep({ phone, setPhone, passwordReset }: StepProps) {
  const { busy, cannotSendCodes, recipient: helpRecipient } = passwordReset
  const isPhoneValid = isValidPhone(phone)
  return (
    <Form onSubmit={cannotSendCodes ? passwordReset.requestHelp : passwordReset.sendCode}>
      {!cannotSendCodes && <Text text="otp.hint" />}
      <PhoneField label="auth.phone" value={phone} onChange={setPhone} />
      {helpRecipient && (
        <Alert
          text={`auth.forgotSent_${helpRecipient}`}
          kind={helpRecipient === 'none' ? 'info' : 'success'}
        />
      )}
      {cannotSendCodes && <Alert text="otp.noSender" kind="info" />}
      {passwordReset.errorAlert}
      {cannotSendCodes ? (
        <Button
          type="submit"
          text="auth.forgotSend"
          full
          loading={busy}
          disabled={!isPhoneValid || helpRecipient !== undefined}
        />
      ) : (
        <>
          <Button type="submit" text="otp.send" full loading={busy} disabled={!isPhoneValid} />
          {helpRecipient ? (
            <Button type="button" text="auth.forgotSend" variant="secondary" full disabled />
          ) : (
            <TextButton
              text="otp.orRequest"
              disabled={!isPhoneValid || busy}
              onClick={passwordReset.requestHelp}
            />
          )}
        </>
      )}
    </Form>
  )
}

function CodeStep({ phone, passwordReset }: Omit<StepProps, 'setPhone'>) {
  const { pick, cls } = useUiLanguage()
  return (
    <Form onSubmit={passwordReset.confirmCode}>
      <p className={cls('md')}>
        {pick('otp.sentTo')} <span className="number font-bold">{phoneForApi(phone)}</span>
      </p>
      <CodeField {...passwordReset.codeField} autoFocus />
      {passwordReset.errorAlert}
      <Button
        type="submit"
        text="otp.verify"
        full
        loading={passwordReset.busy}
        disabled={passwordReset.codeField.value.length < 4}
      />
      <TextButton text="otp.resend" disabled={passwordReset.busy} onClick={passwordReset.sendCode} />
    </Form>
  )
}

function PasswordStep({ passwordReset }: Pick<StepProps, 'passwordReset'>) {
  return (
    <Form onSubmit={passwordReset.savePassword}>
      <Text text="otp.newPasswordHint" />
      <TextField
        label="staff.resetPassword"
        type="password"
        dir="ltr"
        autoComplete="new-password"
        autoFocus
        {...passwordReset.passwordField}
      />
      {passwordReset.errorAlert}
      <Button
        type="submit"
        text="otp.setPassword"
        full
        loading={passwordReset.busy}
        disabled={passwordReset.passwordField.value.length < minPasswordLength}
      />
    </Form>
  )
}
