import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTempFolder, openPage, signIn, signOut, signUp, startServer } from './harness.ts'

test.each([
  { language: 'ur', width: 390 },
  { language: 'en', width: 1440 },
] as const)(
  'a new owner is still signed in after a server restart, and can sign in again ($language, $width px)',
  async ({ language, width }) => {
    const first = await startServer({ DATA_DIR: join(await createTempFolder(), 'data') })
    const visit = await openPage(first, { language, width })
    const { page } = visit
    await signUp(visit)
    const seesHisShop = async () => {
      await page.getByTestId('profile-button').click()
      await page.getByTestId('profile-menu').getByText('Hall Road Mobiles').waitFor()
      await page.keyboard.press('Escape')
    }
    await seesHisShop()
    expect(await page.locator('html').getAttribute('dir')).toBe(language === 'ur' ? 'rtl' : 'ltr')

    expect(await first.stop()).toBe(0)
    await startServer({ DATA_DIR: first.folder, PORT: new URL(first.baseUrl).port })
    await page.reload()
    await seesHisShop()

    await signOut(visit)
    await signIn(visit)
    await seesHisShop()
  },
)
