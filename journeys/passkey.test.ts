import { build, type Rolldown } from 'vite'
import { expect, test } from 'vitest'
import { refusals } from '../contract/refusals.ts'
import { openPage, signOut, signUp, startServer, type Visit } from './product.ts'

test('a fingerprint signs its owner in until it is turned off', async () => {
  const visit = await openPage(await startServer(), { language: 'ur', width: 390 })
  const { page, say } = visit
  const touch = page.getByRole('button', { name: say('fp.loginWith') })
  await giveFingerReader(visit)
  await signUp(visit)
  await runFingerprint(visit, 'enrolFingerprint()')

  await signOut(visit)
  await touch.click()
  await page.getByTestId('profile-button').waitFor()

  await runFingerprint(visit, 'disableFingerprint()')
  await signOut(visit)
  await page.getByLabel(say('auth.phone')).waitFor()
  expect(await touch.count()).toBe(0)

  // As on a phone whose key was removed from another one: it still offers the button.
  await runFingerprint(visit, 'setFingerprintOn(true)')
  await page.reload()
  await touch.click()
  await page.getByText(refusals.fingerprint_unknown.ur).waitFor()
})

/** A phone whose reader takes every finger for the right one. */
async function giveFingerReader({ page }: Visit) {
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

/** Calls the client's own fingerprint module in the page, as its signed-in user. */
async function runFingerprint({ page }: Visit, call: string) {
  const [bundle] = (await build({
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      lib: { entry: 'foundation/signin/fingerprint.ts', formats: ['iife'], name: 'fingerprint' },
    },
  })) as Rolldown.RolldownOutput[]
  await page.evaluate(`${bundle!.output[0].code}; fingerprint.${call}`)
}
