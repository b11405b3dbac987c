import { describeBrowser } from '../../../contract/users/browsers.ts'
import type { SignInAnswer } from '../../../contract/users/users.ts'
import {
  readFromLocalStorage,
  removeFromLocalStorage,
  writeToLocalStorage,
} from '../connection/localStorage.ts'
import { ApiError, apiPost, apiRequest } from '../connection/requests.ts'
import { isNativeApp, phoneBiometrics } from '../native.ts'

/*
 * Signing in by fingerprint on this device. The Android app protects a key from the server with the phone's fingerprint. A
 * browser uses a passkey.
 */

/** Whether this device supports signing in by fingerprint. */
export async function fingerprintAvailable(): Promise<boolean> {
  try {
    if (isNativeApp()) return await phoneBiometrics.isAvailable()
    return await (await loadPasskeyLibrary()).platformAuthenticatorIsAvailable()
  } catch {
    return false
  }
}

export async function enrolFingerprint(): Promise<void> {
  // An old key may still be on the server. Remove it first, because a browser refuses to create a second one.
  if (!fingerprintOn()) await removeServerKey()
  const keyId = await (isNativeApp() ? enrolAndroidKey() : enrolPasskey())
  setFingerprintOn(true)
  writeToLocalStorage(keyIdStorageKey, keyId)
}

export async function fingerprintLogin(): Promise<SignInAnswer> {
  try {
    return await (isNativeApp() ? signInWithAndroidKey() : signInWithPasskey())
  } catch (error) {
    // The server no longer knows the key, for example after a password change. Switch the fingerprint off on this device, so that
    // the user can switch it on again.
    if (error instanceof ApiError && error.code === 'fingerprint_unknown') setFingerprintOn(false)
    throw error
  }
}

/**
 * Switches signing in by fingerprint off, on this device and on the server. Without a connection, the key stays on the server
 * until the user switches the fingerprint on again.
 */
export async function disableFingerprint(): Promise<void> {
  if (isNativeApp()) await phoneBiometrics.delete(credentialServer).catch(() => {})
  setFingerprintOn(false)
  await removeServerKey()
}

// This is stored on the device and stays after signing out, so that the login screen can offer the fingerprint.

const enabledStorageKey = 'veltora.fingerprint'
const keyIdStorageKey = 'veltora.fingerprintKey'

export const fingerprintOn = () => readFromLocalStorage(enabledStorageKey) === 1
export const setFingerprintOn = (on: boolean) =>
  on ? writeToLocalStorage(enabledStorageKey, 1) : removeFromLocalStorage(enabledStorageKey)

/** The id of this device's key on the server. */
export const readFingerprintKeyId = () => readFromLocalStorage<string>(keyIdStorageKey)

async function removeServerKey() {
  const keyId = readFingerprintKeyId()
  if (!keyId) return
  try {
    await apiRequest('DELETE', `/api/v1/auth/fingerprint/keys/${keyId}`)
  } catch (error) {
    const isAlreadyDeleted = error instanceof ApiError && error.status === 404
    if (!isAlreadyDeleted) return
  }
  removeFromLocalStorage(keyIdStorageKey)
}

// The functions for the Android app.

/** The name of this app's key in the phone's secure storage. */
const credentialServer = import.meta.env.VITE_CREDENTIAL_SERVER || 'pk.veltora.app'

const fingerprintPrompt = {
  reason: 'Veltora',
  title: 'Veltora',
  subtitle: 'Fingerprint',
  description: '',
  maxAttempts: 5,
  useFallback: true,
}

/** Says which step failed, for the message in the settings. */
class FingerprintStepError extends Error {
  override readonly name = 'FingerprintStepError'
  readonly step: 'prompt' | 'server' | 'save'

  constructor(step: FingerprintStepError['step'], cause: unknown) {
    const reason = cause instanceof Error ? cause.message : String(cause)
    super(`${step}: ${reason.slice(0, 160)}`, { cause })
    this.step = step
  }
}
const throwStepError = (step: FingerprintStepError['step']) => (cause: unknown) => {
  throw new FingerprintStepError(step, cause)
}

async function enrolAndroidKey(): Promise<string> {
  await phoneBiometrics.verify(fingerprintPrompt).catch(throwStepError('prompt'))
  const key = await apiPost('/api/v1/auth/fingerprint/device', {
    name: 'Android phone',
  }).catch(throwStepError('server'))
  // Delete the previous key. The phone stores the key under the name `credentialServer`.
  await phoneBiometrics.delete(credentialServer).catch(() => {})
  const storeKey = () =>
    phoneBiometrics.store(credentialServer, { username: key.key_id, password: key.secret })
  await storeKey().catch(storeKey).catch(throwStepError('save'))
  return key.key_id
}

async function signInWithAndroidKey(): Promise<SignInAnswer> {
  await phoneBiometrics.verify(fingerprintPrompt)
  const { username: keyId, password: keySecret } = await phoneBiometrics.read(credentialServer)
  const proof = { key_id: keyId, secret: keySecret }
  return apiPost('/api/v1/auth/fingerprint/device-login', proof, { auth: false })
}

// In a browser, a fingerprint signs in with a passkey (WebAuthn). The Android app has functions of its own, above.

const loadPasskeyLibrary = () => import('@simplewebauthn/browser')

/** Creates a passkey and returns its id on the server. Returns null if the browser already has a passkey of this user. */
async function enrolPasskey(): Promise<string | null> {
  const { startRegistration } = await loadPasskeyLibrary()
  const { options, token } = await apiPost('/api/v1/auth/passkey/register-options')
  const credential = await startRegistration({ optionsJSON: options }).catch((error: Error) => {
    // The browser already has a passkey of this user, for example from his other device. Use that one.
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

async function signInWithPasskey(): Promise<SignInAnswer> {
  const { startAuthentication } = await loadPasskeyLibrary()
  const { options, token } = await apiPost('/api/v1/auth/passkey/login-options', undefined, { auth: false })
  const credential = await startAuthentication({ optionsJSON: options })
  return apiPost('/api/v1/auth/passkey/login', { credential, token }, { auth: false })
}

/** The passkey's name in the user's list of keys, for example "Chrome on Windows". */
const browserDeviceLabel = () => describeBrowser(navigator.userAgent)
