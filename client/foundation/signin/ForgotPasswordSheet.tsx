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

export function ForgotPasswordSheet({ open, onClose, ...number }: Props) {
  // The steps are unmounted when the sheet closes, so that it always starts from the beginning.
  return (
    <BottomSheet open={open} onClose={onClose} title="auth.forgotTitle">
      <Steps {...number} onDone={onClose} />
    </BottomSheet>
  )
}

type ForgotAnswer = 'admin' | 'owner' | 'none'

function Steps({ phone, setPhone, onDone }: Pick<Props, 'phone' | 'setPhone'> & { onDone: () => void }) {
  const { ur, pick, cls } = useUiLanguage()
  const [codeSent, setCodeSent] = useState(false)
  const [code, setCode] = useState('')
  const [proof, setProof] = useState<string>()
  const [password, setPassword] = useState('')
  const [noSender, setNoSender] = useState(false)
  const [answer, setAnswer] = useState<{ of: string; to: ForgotAnswer }>()
  const { busy, message, attempt } = useAttempt('auth.requestFailed')

  const number = { phone: phoneForApi(phone) }
  const asked = answer?.of === number.phone ? answer.to : undefined
  const setAsked = (to: ForgotAnswer) => setAnswer({ of: number.phone, to })
  const asNobody = { auth: false }

  const sendCode = () =>
    attempt(async () => {
      const { delivery } = await apiPost(
        '/api/v1/auth/otp/send',
        { ...number, purpose: 'reset', lang: ur ? 'ur' : 'en' },
        asNobody,
      )
      if (delivery === 'unknown') setAsked('none')
      else if (delivery === 'none') setNoSender(true)
      else {
        setCodeSent(true)
        setCode('')
      }
    })
  const confirmCode = () =>
    attempt(async () => {
      const { otp_token } = await apiPost(
        '/api/v1/auth/otp/verify',
        { ...number, purpose: 'reset', code: code.trim() },
        asNobody,
      )
      setProof(otp_token)
    })
  const savePassword = () =>
    attempt(async () => {
      const { tokens, me } = await apiPost(
        '/api/v1/auth/reset-password',
        { ...number, otp_token: proof ?? '', password },
        asNobody,
      ).catch((error) => {
        if (isCodeExpired(error)) setProof(undefined)
        throw error
      })
      useSession.getState().setSession(tokens, me)
      onDone()
    })
  const askForHelp = () =>
    attempt(async () => setAsked((await apiPost('/api/v1/auth/forgot', number, asNobody)).to))

  const problem = message && <Alert text={message} />

  if (proof)
    return (
      <Form onSubmit={savePassword}>
        <Text text="otp.newPasswordHint" />
        <TextField
          label="staff.resetPassword"
          type="password"
          dir="ltr"
          autoComplete="new-password"
          autoFocus
          value={password}
          onChange={setPassword}
        />
        {problem}
        <Button
          type="submit"
          text="otp.setPassword"
          full
          loading={busy}
          disabled={password.length < minPasswordLength}
        />
      </Form>
    )

  if (codeSent)
    return (
      <Form onSubmit={confirmCode}>
        <p className={cls('md')}>
          {pick('otp.sentTo')} <span className="number font-bold">{phoneForApi(phone)}</span>
        </p>
        <CodeField value={code} onChange={setCode} autoFocus />
        {problem}
        <Button type="submit" text="otp.verify" full loading={busy} disabled={code.length < 4} />
        <TextButton text="otp.resend" disabled={busy} onClick={sendCode} />
        <TextButton text="otp.otherNumber" disabled={busy} onClick={() => setCodeSent(false)} />
      </Form>
    )

  const valid = isValidPhone(phone)
  return (
    <Form onSubmit={noSender ? askForHelp : sendCode}>
      {!noSender && <Text text="otp.byWhatsapp" />}
      <PhoneField label="auth.phone" value={phone} onChange={setPhone} />
      {asked && <Alert text={`auth.forgotSent_${asked}`} kind={asked === 'none' ? 'info' : 'success'} />}
      {noSender && <Alert text="otp.askInstead" kind="info" />}
      {problem}
      {noSender ? (
        <Button
          type="submit"
          text="auth.forgotSend"
          full
          loading={busy}
          disabled={!valid || asked !== undefined}
        />
      ) : (
        <>
          <Button type="submit" text="otp.send" full loading={busy} disabled={!valid} />
          {asked ? (
            <Button type="button" text="auth.forgotSend" variant="secondary" full disabled />
          ) : (
            <TextButton text="otp.orRequest" disabled={!valid || busy} onClick={askForHelp} />
          )}
        </>
      )}
    </Form>
  )
}
