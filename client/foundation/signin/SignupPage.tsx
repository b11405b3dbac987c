import { useState } from 'react'
import { Link } from 'react-router'
import { minPasswordLength } from '../../../contract/users/secrets.ts'
import { ApiError, apiPost } from '../connection/requests.ts'
import { isValidPhone, phoneForApi } from '../format/phones.ts'
import { Alert, Button, Form, PhoneField, Text, TextField } from '../kit/index.ts'
import { useLanguage } from '../text/translator.ts'
import { AuthLayout } from './AuthLayout.tsx'
import { completeSignIn, isCodeExpired, useAttempt } from './attempt.ts'
import { CodeField } from './CodeField.tsx'

export function SignupPage() {
  const language = useLanguage()
  const [form, setForm] = useState({ shop_name: '', owner_name: '', city: '', phone: '', password: '' })
  /**
   * `phone`: the phone number to which a code was sent. `codeToken`: the server's confirmation that the user has entered the
   * right code.
   */
  const [sentCode, setSentCode] = useState<{ phone: string; codeToken?: string }>()
  const [code, setCode] = useState('')
  const { busy, message, setMessage, attempt } = useAttempt('auth.noServer')

  const phone = phoneForApi(form.phone)
  const currentCode = sentCode?.phone === phone ? sentCode : undefined
  const codeToken = currentCode?.codeToken
  // Documents have no Roman Urdu, so whoever reads it gets them in Urdu.
  const locale = language === 'en' ? 'en' : 'ur'
  const anonymousOptions = { auth: false }

  function submit() {
    if (!isValidPhone(form.phone)) return setMessage('auth.badPhone')
    if (form.password.length < minPasswordLength) return setMessage('auth.shortPassword')
    attempt(async () => {
      try {
        const details = { ...form, city: form.city || null, phone, locale, otp_token: codeToken } as const
        completeSignIn(await apiPost('/api/v1/auth/signup', details, anonymousOptions))
      } catch (error) {
        const needsCode = error instanceof ApiError && error.code === 'otp_required'
        if (!needsCode && !isCodeExpired(error)) throw error
        await sendCode()
      }
    })
  }
  async function sendCode() {
    const { delivery } = await apiPost(
      '/api/v1/auth/otp/send',
      { phone, purpose: 'signup', lang: locale },
      anonymousOptions,
    )
    if (delivery === 'none') return setMessage('otp.noCodes')
    if (delivery === 'registered') return setMessage('auth.hasAccount')
    setSentCode({ phone })
    setCode('')
  }
  const confirmCode = () =>
    attempt(async () => {
      const { otp_token } = await apiPost(
        '/api/v1/auth/otp/verify',
        { phone, purpose: 'signup', code },
        anonymousOptions,
      )
      setSentCode({ phone, codeToken: otp_token })
    })

  const fieldProps = (name: keyof typeof form) => ({
    value: form[name],
    onChange: (value: string) => setForm({ ...form, [name]: value }),
  })
  return (
    <AuthLayout title="auth.signup">
      <Form onSubmit={submit}>
        <TextField label="auth.shopName" required minLength={2} {...fieldProps('shop_name')} />
        <TextField
          label="auth.ownerName"
          required
          minLength={2}
          autoComplete="name"
          {...fieldProps('owner_name')}
        />
        <TextField label="auth.city" autoComplete="address-level2" {...fieldProps('city')} />
        <PhoneField label="auth.phone" required autoComplete="username" {...fieldProps('phone')} />
        <TextField
          label="auth.password"
          type="password"
          dir="ltr"
          required
          minLength={minPasswordLength}
          autoComplete="new-password"
          {...fieldProps('password')}
        />
        {currentCode && (
          <div className="flex flex-col gap-3 rounded-card border border-line bg-ground p-4">
            <Text text="otp.signupHint" />
            <CodeField value={code} onChange={setCode} />
            <Button
              type="button"
              text="otp.verify"
              variant="secondary"
              full
              loading={busy}
              disabled={code.length < 4 || codeToken !== undefined}
              onClick={confirmCode}
            />
            {codeToken && <Alert text="otp.verified" kind="success" />}
          </div>
        )}
        {message && <Alert text={message} />}
        <Button type="submit" text="auth.signup" full loading={busy} />
        <Link to="/login" className="flex min-h-11 items-center justify-center">
          <Text text="auth.haveAccount" tone="emerald-deep" bold />
        </Link>
      </Form>
    </AuthLayout>
  )
}
