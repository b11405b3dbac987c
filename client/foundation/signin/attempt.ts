import { useState } from 'react'
import type { SignInAnswer } from '../../../contract/users/users.ts'
import { ApiError } from '../connection/requests.ts'
import { useSession } from '../connection/session.ts'
import type { InlineText, TextValue } from '../text/translator.ts'
import { saveLastLogin } from './lastLogin.ts'

const pinElsewhere =
  'Is device par is number se abhi kisi ne login nahi kiya. Ek baar password se login karein, phir yahan PIN bhi chalega.'

/** The server words its refusals in English and Urdu. Whoever has a new phone reads this one, in his language. */
const wordsOf = ({ code, messageEn: en, messageUr: ur }: ApiError): InlineText =>
  code === 'pin_elsewhere' ? { en, roman: pinElsewhere, ur } : { en, ur }

/** Requests of one form, one at a time: busy while one runs, and afterwards the message if it failed. */
export function useAttempt(otherwise: TextValue) {
  const [busy, setBusy] = useState(false)
  const [message, setMessage] = useState<TextValue | null>(null)

  /** Runs the work; false when it failed. A refusal shows the server's own words, any other failure `fallback`. */
  async function attempt(work: () => Promise<void>, fallback = otherwise): Promise<boolean> {
    setMessage(null)
    setBusy(true)
    try {
      await work()
      return true
    } catch (error) {
      setMessage(error instanceof ApiError ? wordsOf(error) : fallback)
      return false
    } finally {
      setBusy(false)
    }
  }
  return { busy, message, setMessage, attempt }
}

/** A code ran out, or the confirmation that it gave: a new one must be sent. */
export const isCodeExpired = (error: unknown) => error instanceof ApiError && error.code === 'code_over'

/** Lets the user in and remembers him on this device. The guard of the sign-in screens then takes him on. */
export function completeSignIn({ tokens, me }: SignInAnswer) {
  saveLastLogin(me)
  useSession.getState().setSession(tokens, me)
}
