import { toDataUrl } from './dataUrl.ts'

/**
 * What the Android app lends to the pages that it shows, in plain calls over its plugins. The app puts its bridge on the
 * page before the first script runs, so there is nothing to load; in a browser the bridge is absent.
 */
interface Plugins {
  Filesystem: {
    writeFile(file: {
      path: string
      data: string
      directory: 'DOCUMENTS' | 'CACHE'
      recursive: true
    }): Promise<{ uri: string }>
  }
  Share: {
    share(
      options: { title: string; dialogTitle: string } & ({ files: string[] } | { text: string; url: string }),
    ): Promise<unknown>
  }
  AppLauncher: { openUrl(options: { url: string }): Promise<{ completed: boolean }> }
  NativeBiometric: {
    isAvailable(options: { useFallback: boolean }): Promise<{ isAvailable: boolean }>
    verifyIdentity(prompt: BiometricPrompt): Promise<void>
    setCredentials(options: { server: string } & Credentials): Promise<void>
    getCredentials(options: { server: string }): Promise<Credentials>
    deleteCredentials(options: { server: string }): Promise<void>
  }
}

interface BiometricPrompt {
  reason: string
  title: string
  subtitle: string
  description: string
  maxAttempts: number
  /** Whether the phone's own screen lock will do as well. */
  useFallback: boolean
}
interface Credentials {
  username: string
  password: string
}

const bridge = () =>
  (globalThis as { Capacitor?: { isNativePlatform(): boolean; Plugins: Plugins } }).Capacitor

/** Whether this page runs inside the Android app. */
export const isNativeApp = (): boolean => bridge()?.isNativePlatform() ?? false

function plugin<Name extends keyof Plugins>(name: Name): Plugins[Name] {
  const found = bridge()?.Plugins[name]
  if (!found) throw new Error(`The app has no ${name}`)
  return found
}

/** Puts a file into the phone's Documents folder, where its owner finds it again. */
export async function saveInDocuments(file: Blob, name: string): Promise<void> {
  const data = await toBase64(file)
  await plugin('Filesystem').writeFile({
    path: `Veltora/${fileName(name)}`,
    data,
    directory: 'DOCUMENTS',
    recursive: true,
  })
}

/** Opens the phone's share sheet with a link and some words about it. */
export async function shareLinkFromPhone(link: { title: string; text: string; url: string }): Promise<void> {
  await plugin('Share').share({ ...link, dialogTitle: link.title })
}

/** Opens the phone's share sheet with one file. Fails with "Share canceled" when it is closed without a choice. */
export async function shareFromPhone(file: Blob, name: string, title: string): Promise<void> {
  const data = await toBase64(file)
  const { uri } = await plugin('Filesystem').writeFile({
    path: fileName(name),
    data,
    directory: 'CACHE',
    recursive: true,
  })
  await plugin('Share').share({ title, dialogTitle: title, files: [uri] })
}

export async function openInPhoneBrowser(url: string): Promise<void> {
  const { completed } = await plugin('AppLauncher').openUrl({ url })
  if (!completed) throw new Error('The phone has no browser that opens this')
}

/** The phone's fingerprint prompt, and its store for secrets: one pair of credentials under the name of each server. */
export const phoneBiometrics = {
  isAvailable: async () => (await plugin('NativeBiometric').isAvailable({ useFallback: true })).isAvailable,
  /** Fails when the fingerprint is not accepted or the prompt is closed. */
  verify: (prompt: BiometricPrompt) => plugin('NativeBiometric').verifyIdentity(prompt),
  store: (server: string, credentials: Credentials) =>
    plugin('NativeBiometric').setCredentials({ server, ...credentials }),
  read: (server: string) => plugin('NativeBiometric').getCredentials({ server }),
  forget: (server: string) => plugin('NativeBiometric').deleteCredentials({ server }),
}

/** Files are often called after people, and a phone takes some signs in a name for something else, such as a folder. */
const fileName = (name: string) => name.replace(/[\\/:*?"<>|]/g, '-')

/** The plugins take bytes as Base64 text: a data address without its head. */
const toBase64 = async (file: Blob) => (await toDataUrl(file)).replace(/^[^,]*,/, '')
