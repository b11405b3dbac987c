/*
 * Collects the details of a shop request, checks them while the user types, and posts them without
 * a login. The fields live in the state of `ShopRequestForm`, and `isReady` is derived from them
 * on each render; it controls both the button and `send`. A successful request replaces the form
 * with a message, while a failed one leaves the form and its contents in place.
 */
import { useState } from 'react'
import type { ShopRequestForm as ShopRequest } from '../../../contract/site/site.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { isValidPhone, phoneForApi } from '../../foundation/format/phones.ts'
import { tooShortMessage } from '../../foundation/kit/fieldMessages.ts'
import { Alert, Form, PhoneField, SaveButton, TextField } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { headingClass } from './sections.tsx'

/**
 * Spaces at the ends don't count: ` A ` has one character left and is refused, `Al` passes. The
 * send button and the message under a name field both depend on this rule, so they can't disagree.
 */
const isValidName = (text: string) => text.trim().length >= 2

/** The form with which somebody without an account asks the provider for a shop. */
export function ShopRequestForm() {
  const { pick } = useUiLanguage()
  const [name, setName] = useState('')
  const [shopName, setShopName] = useState('')
  const [city, setCity] = useState('')
  const [phone, setPhone] = useState('')
  const [note, setNote] = useState('')
  const [isSending, setSending] = useState(false)
  const [isSent, setSent] = useState(false)
  const [error, setError] = useState<unknown>(null)
  // City and note are optional and so don't appear here. Including `isSending` blocks a second
  // request while the first is under way.
  const isReady = !isSending && isValidName(name) && isValidName(shopName) && isValidPhone(phone)

  async function send() {
    // Checked again here, so that a submit which doesn't come from the button still can't send
    // incomplete data.
    if (!isReady) return
    setSending(true)
    // Clears the message of an earlier failure, so that it doesn't stay visible during the new
    // attempt.
    setError(null)
    // An empty city or note is sent as `null`, not as an empty string.
    const request: ShopRequest = {
      name,
      shop_name: shopName,
      city: city || null,
      phone: phoneForApi(phone),
      note: note || null,
    }
    try {
      await apiPost('/api/v1/public/shop-requests', request, { auth: false })
      setSent(true)
    } catch (failure) {
      setError(failure)
    } finally {
      // Runs after success and after failure. Without it, a failed request would leave the button
      // disabled for good, and the user couldn't try again.
      setSending(false)
    }
  }

  return (
    <div className="grid grid-cols-1 gap-8 wide:grid-cols-2 wide:items-center wide:gap-20">
      <div className="text-white">
        <h2 className={headingClass}>{pick('landing.startTitle')}</h2>
        <p className="mt-3 max-w-md text-[1.125rem]">{pick('landing.startSub')}</p>
      </div>
      <div className="rounded-3xl bg-surface p-5 text-ink shadow-2xl wide:p-8">
        {isSent ? (
          <Alert kind="success" text="landing.sent" />
        ) : (
          <Form onSubmit={send} focus={false}>
            <NameField label="landing.yourName" autoComplete="name" value={name} onChange={setName} />
            <NameField
              label="auth.shopName"
              autoComplete="organization"
              value={shopName}
              onChange={setShopName}
            />
            <TextField
              label="auth.city"
              dir="ltr"
              autoComplete="address-level2"
              maxLength={80}
              value={city}
              onChange={setCity}
            />
            <PhoneField label="auth.phone" required value={phone} onChange={setPhone} />
            <TextField label="landing.note" dir="ltr" maxLength={500} value={note} onChange={setNote} />
            <SaveButton text="landing.send" mutation={{ isPending: isSending, error }} disabled={!isReady} />
          </Form>
        )}
      </div>
    </div>
  )
}

interface NameProps {
  label: TextValue
  autoComplete: string
  value: string
  onChange: (value: string) => void
}

/** A field for a name. After the user has left it, it explains why the form can't be sent yet. */
function NameField(fieldProps: NameProps) {
  // Stays true after the first blur. From then on the message comes and goes with the value, but
  // an untouched empty field shows none.
  const [isTouched, setTouched] = useState(false)
  const error = isTouched && !isValidName(fieldProps.value) ? tooShortMessage(2) : undefined
  return (
    <TextField
      {...fieldProps}
      dir="ltr"
      required
      minLength={2}
      maxLength={120}
      error={error}
      onBlur={() => setTouched(true)}
    />
  )
}
