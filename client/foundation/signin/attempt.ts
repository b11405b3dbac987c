import { useState } from 'react'
import type { SignInAnswer } from '../../../contract/users/users.ts'
import { ApiError } from '../connection/requests.ts'
import { useSession } from '../connection/session.ts'
import type { InlineText, TextValue } from '../text/translator.ts'
import { saveLastLogin } from './lastLogin.ts'

const pinElsewhereRoman =
  'Is device par is number se abhi kisi ne login nahi kiya. Ek baar password se login karein, phir yahan PIN bhi chalega.'

/** Returns the message of a refusal in English and Urdu, and for `pin_elsewhere` also in Roman Urdu. */
const refusalMessage = ({ code, messageEn: en, messageUr: ur }: ApiError): InlineText =>
  code === 'pin_elsewhere' ? { en, roman: pinElsewhereRoman, ur } : { en, ur }

/** Runs the requests of a form one at a time, with its progress and the message of the last error. */
export function useAttempt(defaultMessage: TextValue) {
  const [busy, setBusy] = useState(false)
  const [message, setMessage] = useState<TextValue | null>(null)

  /** Runs the work, and returns false if it failed. A refusal shows the server's message, any other error shows `fallbackMessage`. */
  async function attempt(work: () => Promise<void>, fallbackMessage = defaultMessage): Promise<boolean> {
    setMessage(null)
    setBusy(true)
    try {
      await work()
      return true
    } catch (error) {
      setMessage(error instanceof ApiError ? refusalMessage(error) : fallbackMessage)
      return false
    } finally {
      setBusy(false)
    }
  }
  return { busy, message, setMessage, attempt }
}

/** Whether a one-time code has expired, so that a new one must be sent. */
export const isCodeExpired = (error: unknown) => error instanceof ApiError && error.code === 'code_over'

/** Signs the user in, and remembers him on this device for the login screen. */
export function completeSignIn({ tokens, me }: SignInAnswer) {
  saveLastLogin(me)
  useSession.getState().setSession(tokens, me)
}
