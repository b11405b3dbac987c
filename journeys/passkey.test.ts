import { expect, test } from 'vitest'
import { refusals } from '../contract/refusals.ts'
import { openPage, owner, signIn, signOut, signUp, startingWith, startServer, type Visit } from './harness.ts'

test('a user can sign in by fingerprint until he turns it off or changes his password', async () => {
  const visit = await openPage(await startServer(), { language: 'ur', width: 390 })
  const { page, server, say } = visit
  const press = (key: Parameters<typeof say>[0]) =>
    page.getByRole('button', { name: startingWith(say(key)) }).click()
  const fingerprintButton = page.getByRole('button', { name: say('fp.loginWith') })
  const openMore = () => page.goto(`${server.baseUrl}/more`)
  async function turnOn() {
    await press('fp.turnOn')
    await page.getByText(say('fp.onHere')).waitFor()
  }
  async function signInByFingerprint() {
    await signOut(visit)
    await fingerprintButton.click()
    await page.getByTestId('profile-button').waitFor()
    await openMore()
  }
  async function changePassword(from: string, to: string) {
    await press('cred.changePassword')
    await page.getByTestId('cp-current').fill(from)
    for (const field of ['cp-new', 'cp-confirm']) await page.getByTestId(field).fill(to)
    await page.getByTestId('cp-save').click()
    await press('common.done')
  }
  await addFingerprintReader(visit)
  await signUp(visit)
  await openMore()
  await turnOn()
  await signInByFingerprint()

  // A new password deletes the key. This page notices that immediately, and offers to create a new key.
  await changePassword(owner.password, 'anarkali 12')
  await turnOn()
  await signInByFingerprint()

  await press('fp.turnOff')
  await page.getByRole('button', { name: say('fp.turnOn') }).waitFor()
  await signOut(visit)
  await page.getByLabel(say('auth.phone')).waitFor()
  expect(await fingerprintButton.count()).toBe(0)

  // The sign-in screen only notices that the key was deleted when the user tries it.
  await signIn(visit, { ...owner, password: 'anarkali 12' })
  await openMore()
  await turnOn()
  await changePassword('anarkali 12', owner.password)
  await signOut(visit)
  await fingerprintButton.click()
  await page.getByText(refusals.fingerprint_unknown.ur).waitFor()
  expect(await fingerprintButton.count()).toBe(0)
})

/** Simulates a fingerprint reader that accepts every finger. */
async function addFingerprintReader({ page }: Visit) {
  const phone = await page.context().newCDPSession(page)
  await phone.send('WebAuthn.enable')
  await phone.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
    },
  })
}
