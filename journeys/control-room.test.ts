import { execFileSync } from 'node:child_process'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, signIn, startServer, type Visit } from './harness.ts'

const provider = { phone: '03330001111', password: 'behind the counter' }
const rashid = { phone: '03017654321', password: '' }

async function startWithProvider() {
  const first = await startServer()
  await first.stop()
  execFileSync(process.execPath, ['--import', 'tsx', 'scripts/provider.ts'], {
    env: { PATH: process.env.PATH, DATA_DIR: first.folder },
    input: ['Support', provider.phone, provider.password, provider.password, ''].join('\n'),
  })
  return startServer({ DATA_DIR: first.folder })
}

async function tryPassword({ page, say }: Visit, { phone, password }: typeof provider) {
  await page.getByLabel(say('auth.phone')).fill(phone)
  await page.getByLabel(say('auth.password')).fill(password)
  await page.getByRole('button', { name: say('auth.login') }).click()
}

test('the provider opens a shop for a website request, resets its owner’s password, adds a branch and visits the shop', async () => {
  const server = await startWithProvider()
  const send = (path: string, body: object) =>
    fetch(`${server.baseUrl}/api/v1${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
  const website = await openPage(server, { width: 390, path: '/welcome' })
  await website.page.getByLabel(website.say('landing.yourName')).fill('Rashid')
  await website.page.getByLabel(website.say('auth.shopName')).fill('Madina Covers')
  await website.page.getByLabel(website.say('auth.city')).fill('Multan')
  await website.page.getByLabel(website.say('auth.phone')).fill(rashid.phone)
  await website.page.getByRole('button', { name: website.say('landing.send') }).click()
  await website.page.getByText(website.say('landing.sent')).waitFor()

  const office = await openPage(server)
  const { page, say } = office
  const sheet = page.getByRole('dialog')
  await page.goto(`${server.baseUrl}/admin`)
  await tryPassword(office, provider)
  await page.getByText('Madina Covers').waitFor()
  await page
    .getByRole('button', { name: say('admin.newShop'), exact: true })
    .last()
    .click()
  rashid.password = await sheet.getByLabel(say('admin.password'), { exact: true }).inputValue()
  await page.getByTestId('trade-mobiles').click()
  await page.getByTestId('trade-laptops').click()
  await sheet.getByRole('button', { name: say('admin.newShop') }).click()
  await sheet.getByText(rashid.password).waitFor()

  const shop = await openPage(server, { language: 'ur', width: 390 })
  await signIn(shop, rashid)
  await send('/auth/forgot', { phone: rashid.phone })

  await page.reload()
  await page.getByRole('button', { name: say('admin.setPassword'), exact: true }).click()
  await sheet.getByLabel(say('admin.password'), { exact: true }).fill('a new word')
  await page.keyboard.press('Enter')
  await sheet.getByText(say('admin.pwSet')).waitFor()
  await sheet.getByLabel(say('auth.shopName'), { exact: true }).fill('Gulgasht branch')
  await page.keyboard.press('Enter')
  await page.getByText(`2 ${say('admin.branches')}`).waitFor()

  await shop.page.goto(`${server.baseUrl}/more`)
  await shop.page.waitForURL('**/login')
  await tryPassword(shop, rashid)
  await shop.page.getByRole('alert').waitFor()
  await signIn(shop, { ...rashid, password: 'a new word' })
  await shop.page.goto(`${server.baseUrl}/more`)
  const switched = shop.page.waitForResponse('**/api/v1/me')
  await shop.page.getByRole('button', { name: 'Gulgasht branch' }).click()
  await switched
  const waitForBranch = (tab: Page, name: string) => tab.getByRole('banner').getByText(name).waitFor()
  await waitForBranch(shop.page, 'Gulgasht branch')

  // A new tab opens the branch in which the user worked last. After that, each tab keeps its own branch, even after a reload.
  const second = await shop.page.context().newPage()
  await second.goto(`${server.baseUrl}/more`)
  await waitForBranch(second, 'Gulgasht branch')
  await second.getByRole('button', { name: 'Madina Covers' }).click()
  await waitForBranch(second, 'Madina Covers')
  for (const [tab, name] of [
    [shop.page, 'Gulgasht branch'],
    [second, 'Madina Covers'],
  ] as const) {
    await tab.reload()
    await waitForBranch(tab, name)
  }
  await second.close()

  await sheet.getByRole('button', { name: say('admin.openShop'), exact: true }).click()
  await page.getByTestId('profile-button').waitFor()
  expect(await page.getByText('Madina Covers').count()).toBeGreaterThan(0)
})
