import { nameBrowser } from '../../../contract/users/browsers.ts'
import type { SignInAnswer } from '../../../contract/users/users.ts'
import { readRecord, removeRecord, writeRecord } from '../connection/localStorage.ts'
import { ApiError, apiPost, apiRequest } from '../connection/requests.ts'
import { isNativeApp, phoneBiometrics } from '../native.ts'

/*
 * Signing in by touch on this device. In the Android app the phone's fingerprint guards a key that the server issued; a
 * browser has a passkey instead.
 */

/** Whether this device can be set up at all. */
export async function fingerprintAvailable(): Promise<boolean> {
  try {
    if (isNativeApp()) return await phoneBiometrics.isAvailable()
    return await (await passkeys()).platformAuthenticatorIsAvailable()
  } catch {
    return false
  }
}

export async function enrolFingerprint(): Promise<void> {
  // A key that could not be removed when this was turned off: beside it, a browser refuses to make another.
  if (!fingerprintOn()) await removeServerKey()
  const key = await (isNativeApp() ? enrolPhone() : enrolBrowser())
  setFingerprintOn(true)
  writeRecord(keyPlace, key)
}

export async function fingerprintLogin(): Promise<SignInAnswer> {
  try {
    return await (isNativeApp() ? phoneLogin() : browserLogin())
  } catch (error) {
    // The key is gone, after a new password say: it is off here, so that it can be turned on again.
    if (error instanceof ApiError && error.code === 'fingerprint_unknown') setFingerprintOn(false)
    throw error
  }
}

/** Turns it off here and on the server. It never fails: without a connection the server's key goes the next time. */
export async function disableFingerprint(): Promise<void> {
  if (isNativeApp()) await phoneBiometrics.forget(credentialServer).catch(() => {})
  setFingerprintOn(false)
  await removeServerKey()
}

// What this device remembers. It outlives signing out, so that the login screen can offer the fingerprint.

const flagPlace = 'veltora.fingerprint'
const keyPlace = 'veltora.fingerprintKey'

export const fingerprintOn = () => readRecord(flagPlace) === 1
export const setFingerprintOn = (on: boolean) => (on ? writeRecord(flagPlace, 1) : removeRecord(flagPlace))

/** Which of the keys on the server is this device's. */
export const fingerprintKeyId = () => readRecord<string>(keyPlace)

async function removeServerKey() {
  const key = fingerprintKeyId()
  if (!key) return
  try {
    await apiRequest('DELETE', `/api/v1/auth/fingerprint/keys/${key}`)
  } catch (error) {
    const isGone = error instanceof ApiError && error.status === 404
    if (!isGone) return
  }
  removeRecord(keyPlace)
}

// The Android app

/** The name under which the phone's own store for secrets keeps this app's key. */
const credentialServer = import.meta.env.VITE_CREDENTIAL_SERVER || 'pk.veltora.app'

export const fingerprintPrompt = {
  reason: 'Veltora',
  title: 'Veltora',
  subtitle: 'Fingerprint',
  description: '',
  maxAttempts: 5,
  useFallback: true,
}

/** Says at which step the phone could not be set up, for the notice in the settings. */
export class FingerprintStepError extends Error {
  override readonly name = 'FingerprintStepError'
  readonly step: 'prompt' | 'server' | 'save'

  constructor(step: FingerprintStepError['step'], cause: unknown) {
    const reason = cause instanceof Error ? cause.message : String(cause)
    super(`${step}: ${reason.slice(0, 160)}`, { cause })
    this.step = step
  }
}
const failedAt = (step: FingerprintStepError['step']) => (cause: unknown) => {
  throw new FingerprintStepError(step, cause)
}

async function enrolPhone(): Promise<string> {
  await phoneBiometrics.verify(fingerprintPrompt).catch(failedAt('prompt'))
  const key = await apiPost('/api/v1/auth/fingerprint/device', {
    name: 'Android phone',
  }).catch(failedAt('server'))
  await phoneBiometrics.forget(credentialServer).catch(() => {})
  const save = () => phoneBiometrics.store(credentialServer, { username: key.key_id, password: key.secret })
  await save().catch(save).catch(failedAt('save'))
  return key.key_id
}

async function phoneLogin(): Promise<SignInAnswer> {
  await phoneBiometrics.verify(fingerprintPrompt)
  const { username, password } = await phoneBiometrics.read(credentialServer)
  const proof = { key_id: username, secret: password }
  return apiPost('/api/v1/auth/fingerprint/device-login', proof, { auth: false })
}

// Browsers

const passkeys = () => import('@simplewebauthn/browser')

/** Answers which of the server's keys is this browser's, where that can be known. */
async function enrolBrowser(): Promise<string | null> {
  const { startRegistration } = await passkeys()
  const { options, token } = await apiPost('/api/v1/auth/passkey/register-options')
  const credential = await startRegistration({ optionsJSON: options }).catch((error: Error) => {
    // It holds one of his keys already: his other phone's account brought it, or the browser's memory was cleared. That one does.
    if (error.name === 'InvalidStateError') return null
    throw error
  })
  if (!credential) return null
  const { id } = await apiPost('/api/v1/auth/passkey/register', {
    credential,
    token,
    name: browserDeviceLabel(),
  })
  return id
}

async function browserLogin(): Promise<SignInAnswer> {
  const { startAuthentication } = await passkeys()
  const { options, token } = await apiPost('/api/v1/auth/passkey/login-options', undefined, { auth: false })
  const credential = await startAuthentication({ optionsJSON: options })
  return apiPost('/api/v1/auth/passkey/login', { credential, token }, { auth: false })
}

/** What the passkey is called in the user's list of keys, such as "Chrome on Windows". */
export const browserDeviceLabel = () => nameBrowser(navigator.userAgent)
