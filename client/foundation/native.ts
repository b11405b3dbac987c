import { toDataUrl } from './dataUrl.ts'

/** The plugins of the Android app that its pages can call. In a browser they are missing. */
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
  /** Whether the user can unlock with the phone's PIN or pattern instead. */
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
  const installedPlugin = bridge()?.Plugins[name]
  if (!installedPlugin) throw new Error(`The app has no ${name}`)
  return installedPlugin
}

/** Saves a file in the phone's Documents folder, where the user can find it. */
export async function saveToDocumentsFolder(file: Blob, name: string): Promise<void> {
  const data = await toBase64(file)
  await plugin('Filesystem').writeFile({
    path: `Veltora/${toValidFileName(name)}`,
    data,
    directory: 'DOCUMENTS',
    recursive: true,
  })
}

export async function shareLinkFromPhone(link: { title: string; text: string; url: string }): Promise<void> {
  await plugin('Share').share({ ...link, dialogTitle: link.title })
}

/** Opens the phone's share menu with one file. Throws "Share canceled" if the user closes it without a choice. */
export async function shareFromPhone(file: Blob, name: string, title: string): Promise<void> {
  const data = await toBase64(file)
  const { uri } = await plugin('Filesystem').writeFile({
    path: toValidFileName(name),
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

/** The phone's fingerprint prompt, and its secure storage. The storage contains one pair of credentials for each server name. */
export const phoneBiometrics = {
  isAvailable: async () => (await plugin('NativeBiometric').isAvailable({ useFallback: true })).isAvailable,
  /** Fails when the fingerprint is not accepted or the prompt is closed. */
  verify: (prompt: BiometricPrompt) => plugin('NativeBiometric').verifyIdentity(prompt),
  store: (server: string, credentials: Credentials) =>
    plugin('NativeBiometric').setCredentials({ server, ...credentials }),
  read: (server: string) => plugin('NativeBiometric').getCredentials({ server }),
  delete: (server: string) => plugin('NativeBiometric').deleteCredentials({ server }),
}

/**
 * Replaces characters that phones don't allow in file names. Files are often named after people, whose names can contain any
 * character.
 */
const toValidFileName = (name: string) => name.replace(/[\\/:*?"<>|]/g, '-')

/** Converts a file to Base64, because the plugins accept only text. */
const toBase64 = async (file: Blob) => (await toDataUrl(file)).replace(/^[^,]*,/, '')
