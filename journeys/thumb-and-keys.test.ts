import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { addDays, shopDay } from '../contract/days.ts'
import { amountSpellings } from '../contract/typed/spellings.ts'
import { createOwnerClient, openPage, owner, signIn, signUp, startingWith, startServer } from './harness.ts'
import { createPageActions, createShop } from './page-actions.ts'

test('on a phone, "back" leads from a newly added party to the list, and a tap on a row opens the party', async () => {
  const visit = await openPage(await startServer(), { language: 'ur', width: 390 })
  const { page, server, say } = visit
  await signUp(visit)
  await page.goto(`${server.baseUrl}/parties`)
  await page.getByRole('button', { name: say('party.new') }).click()
  await page.getByLabel(say('party.name'), { exact: true }).fill('Usman Ghani')
  await page.getByRole('button', { name: say('common.save') }).click()
  await page.waitForURL('**/parties/*')

  // The closed panel must not leave an entry in the browser's history.
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await page.evaluate(() => history.back())
  await page.waitForURL('**/parties')
  await page.locator('[data-index="0"]').tap()
  await page.waitForURL('**/parties/*')
  expect(new URL(page.url()).search).toBe('')
})

test('a double tap on an item in the picker does not also press the sell button behind the picker', async () => {
  const visit = await openPage(await startServer(), { language: 'en', width: 360 })
  const { page, server, say } = visit
  const { api } = await createShop(visit)
  for (let i = 10; i < 22; i++)
    await api('/accessories', { name: `Cable ${i}`, category: 'cable', price: 300, opening_qty: 50 })
  await page.goto(`${server.baseUrl}/sale/new`)
  const list = page.getByRole('dialog')
  const addItem = page.getByRole('button', { name: say('items.sellButton'), exact: true })
  await addItem.click()
  await list.getByText('Cable 10').click()
  await page.getByRole('checkbox', { name: say('sale.walkInTick') }).check()
  const sell = await page.getByRole('button', { name: say('sale.complete') }).boundingBox()
  await addItem.click()
  await list.getByText('Cable 11').waitFor()
  await page.waitForTimeout(1000)
  // The tapped row covers the button that saves the sale. A sale without a phone is saved without a confirmation.
  for (let tap = 0; tap < 2; tap++) {
    await page.touchscreen.tap(sell!.x + sell!.width / 2, sell!.y + sell!.height / 2)
    await page.waitForTimeout(150)
  }
  await list.waitFor({ state: 'detached' })
  await expect.poll(() => page.getByTestId('cart-line').count()).toBe(2)
  await page.waitForTimeout(500)
  expect(await api('/sales')).toEqual([])
})

test('on a phone, a double tap on "Save" does not select a customer from the list that scrolls into its place', async () => {
  const visit = await openPage(await startServer(), { language: 'en', width: 360 })
  const { page, server, say } = visit
  const { api, write, press, tap } = await createShop(visit)
  for (let i = 10; i < 18; i++) await api('/parties', { name: `Customer ${i}`, kinds: ['customer'] })
  await page.goto(`${server.baseUrl}/repairs/new`)
  await page.getByText('Customer 17').waitFor()
  await write('counter.phoneName', 'Oppo A57')
  await press('Battery')
  await page.getByText(say('rwho.shop'), { exact: true }).click()
  const save = page.getByRole('button', { name: say('counter.saveAndPrint'), exact: true })
  await save.scrollIntoViewIfNeeded()
  await page.waitForTimeout(1000)
  const { x, y, height } = (await save.boundingBox())!
  // After the page has scrolled to the customers, one of them is where the button was.
  for (let i = 0; i < 2; i++) {
    await page.touchscreen.tap(x + 100, y + height / 2)
    await page.waitForTimeout(150)
  }
  await page.waitForTimeout(500)
  expect(await page.getByText(/^Customer 1\d$/).count()).toBeGreaterThan(1)
  await page.getByText('Customer 12').click()
  await tap('counter.change')
})

test('on a phone, a tap selects no unit if the list has just moved because a notice above it disappeared', async () => {
  const visit = await openPage(await startServer(), { language: 'roman', width: 390 })
  const { page, server, say } = visit
  const { api, tap } = await createShop(visit)
  const [{ id: brand_id }] = await api('/catalogue/brands?category=phone')
  const [{ id: model_id }] = await api(`/catalogue/models?brand_id=${brand_id}&category=phone`)
  const phone = { brand_id, model_id, condition: 'used', pta_status: 'pta_approved', cost_price: 9000 }
  for (const imei1 of ['358800000000010', '358800000000028', '358800000000036', '358800000000044'])
    await api('/devices/opening-stock', { ...phone, imei1, asking_price: 12_000 })
  await api('/accessories', { name: 'Cable', category: 'cable', price: 300, opening_qty: 50 })
  await page.goto(`${server.baseUrl}/sale/new`)
  await tap('items.sellButton')
  await page.getByRole('dialog').getByText('Cable').last().click()
  await page.getByRole('checkbox', { name: say('sale.walkInTick') }).check()
  await page.context().setOffline(true)
  await tap('sale.complete')
  const note = page.getByText(say('sale.billComesLater'))
  await note.waitFor()
  const { x, y } = (await page.getByText(/^3588/).first().boundingBox())!
  await page.context().setOffline(false)
  await note.waitFor({ state: 'detached' })
  await page.touchscreen.tap(x + 20, y + 5)
  await page.waitForTimeout(1000)
  expect(await page.getByTestId('cart-line').count()).toBe(0)
})

test('on a small phone, the field for the owner’s PIN and its button are both visible without scrolling', async () => {
  const desk = await openPage(await startServer())
  const { api } = await createShop(desk)
  const [{ id: brand_id }] = await api('/catalogue/brands?category=phone')
  const [{ id: model_id }] = await api(`/catalogue/models?brand_id=${brand_id}&category=phone`)
  const phone = { brand_id, model_id, condition: 'used', pta_status: 'pta_approved', cost_price: 9000 }
  const unit = { ...phone, imei1: '358800000000010', asking_price: 12_000 }
  const { id } = await api('/devices/opening-stock', unit)
  const ask = await createOwnerClient(desk.server)
  const salesman = { phone: '03011112222', password: 'counter 12' }
  await ask('POST', '/staff', { name: 'Hamza', role: 'salesman', ...salesman })
  await ask('PUT', '/me/pin', { pin: '4821', password: owner.password })
  await ask('PATCH', '/shops/current', { sale_rules: { below_asking: 'pin' } })

  const visit = await openPage(desk.server, { language: 'en', width: 360 })
  const { page, server, say } = visit
  const { tap, write } = createPageActions(visit)
  await signIn(visit, salesman)
  await page.setViewportSize({ width: 360, height: 560 })
  await page.goto(`${server.baseUrl}/sale/new?device=${id}`)
  await write('counter.soldFor', '11000')
  await page.getByRole('checkbox', { name: say('sale.walkInTick') }).check()
  await tap('sale.complete')
  await tap('confirm.go')
  const button = page.getByRole('button', { name: say('confirm.withPin') })
  await button.waitFor()
  const findBottom = async (element: Locator) => {
    const { y, height } = (await element.boundingBox())!
    return y + height
  }
  const buttonBottom = await findBottom(button)
  expect(buttonBottom).toBeLessThanOrEqual(560)
  expect(await findBottom(page.getByLabel(say('confirm.ownerPin'), { exact: true }))).toBeLessThan(
    buttonBottom,
  )
})

test('on a small phone, a user who saves an edit of an outdated bill sees the button that opens the new bill', async () => {
  const visit = await openPage(await startServer(), { language: 'en', width: 360 })
  const { page, server, say } = visit
  const { api, tap, write } = await createShop(visit)
  const { id: party_id } = await api('/parties', { name: 'Hamza Traders', kinds: ['supplier'] })
  const misc = Array.from({ length: 9 }, (_, i) => ({ description: `Bag ${i}`, qty: 1, unit_cost: 100 }))
  const bill = { kind: 'supplier', party_id, misc, paid: 900 }
  const { id, bill_token } = await api('/purchases', bill)
  await page.goto(`${server.baseUrl}/purchase/new?replace=${id}`)
  await write('common.reason', 'Wrong price')
  await api(`/purchases/${id}/replace`, { ...bill, bill_token, reason: 'Wrong day' })

  await tap('counter.putInStock')
  await page.getByLabel(say('purchase.review.ok')).check()
  await tap('counter.putInStock')
  const openAgain = page.getByRole('dialog').getByRole('button', { name: say('app.openAgain') })
  await openAgain.waitFor()
  await expect.poll(async () => (await openAgain.boundingBox())!.y).toBeLessThan(650)
  await openAgain.click()
  await page.getByText('PUR-000002').waitFor()
})

test('on a phone, the focused field stays visible when the keyboard opens after a rejected save', async () => {
  const visit = await openPage(await startServer(), { language: 'en', width: 360 })
  const { page, server, say } = visit
  const { tap, write } = await createShop(visit)
  await page.goto(`${server.baseUrl}/accessories`)
  await tap('acc.new')
  await write('acc.name', 'Cable')
  await write('acc.openingQty', '999999')
  await write('acc.openingCost', '99999999')
  await tap('common.save')
  await page.getByRole('dialog').getByRole('alert').waitFor()

  const name = page.getByLabel(say('acc.name'), { exact: true })
  await name.tap()
  await page.setViewportSize({ width: 360, height: 400 })
  await page.waitForTimeout(500)
  expect((await name.boundingBox())!.y).toBeGreaterThan(0)
})

test('the stock list keeps its scroll position when the user returns from a unit', async () => {
  const visit = await openPage(await startServer(), { language: 'en', width: 390 })
  const { page, server } = visit
  const { api } = await createShop(visit)
  const [{ id: brand_id }] = await api('/catalogue/brands?category=phone')
  const [{ id: model_id }] = await api(`/catalogue/models?brand_id=${brand_id}&category=phone`)
  const phone = { brand_id, model_id, condition: 'used', pta_status: 'pta_approved', cost_price: 9000 }
  for (let i = 10; i < 22; i++) await api('/devices/opening-stock', { ...phone, imei1: `3588000000000${i}` })
  await page.goto(`${server.baseUrl}/stock`)

  const card = page.locator('[data-index="5"]')
  await card.scrollIntoViewIfNeeded()
  await page.waitForFunction(() => new Promise((next) => requestAnimationFrame(() => next(scrollY > 500))))
  const readCardTop = async () => Math.round((await card.boundingBox())!.y)
  const left = await readCardTop()
  await card.getByRole('button').first().dispatchEvent('click')
  await page.getByRole('table').waitFor()
  await page.goBack()
  await expect.poll(readCardTop).toBe(left)
})

test('at a desk, forms and search work with the keyboard alone, and an autofill event causes no error', async () => {
  const visit = await openPage(await startServer())
  const { page, server, say } = visit
  await signUp(visit)
  await page.goto(`${server.baseUrl}/parties`)
  await page.getByRole('button', { name: say('party.new') }).waitFor()
  await page.evaluate(() => window.dispatchEvent(new Event('keydown')))

  await page.getByRole('button', { name: say('party.new') }).click()
  await page.keyboard.press('Enter')
  await page.getByText('Fill this in').waitFor()
  // Type slowly, because fast keystrokes count as a barcode scan.
  await page.keyboard.type('Usman Ghani', { delay: 120 })
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Usman Ghani' }).waitFor()

  // After a reload, the khata page is still loading while the first letters are typed.
  await page.reload()
  await page.getByTestId('profile-button').waitFor()
  await page.keyboard.press('F4')
  await page.keyboard.type('Nobody', { delay: 120 })
  await page.getByText('Usman Ghani').waitFor({ state: 'detached' })
  expect(await page.locator('main input[inputmode=search]').inputValue()).toBe('Nobody')
  await page.keyboard.press('F8')
  await page.waitForURL('**/expenses')
  await page.waitForTimeout(200)
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').getByText(say('expense.new')).waitFor()
})

/** Presses keys, and remembers which of the elements that got the focus were hidden behind a bar. */
function watchFocus(page: Page) {
  const focused = page.locator(':focus')
  const hidden: (string | null)[] = []
  const press = async (key: string) => {
    await page.keyboard.press(key)
    const isHidden = await focused.evaluate((element) => {
      const { x, y, width, height } = element.getBoundingClientRect()
      const middle = document.elementFromPoint(x + width / 2, y + height / 2)
      return !element.contains(middle) && !middle?.contains(element)
    })
    if (isHidden) hidden.push(await focused.textContent())
  }
  return { press, hidden }
}

test('at a desk, no focused element of a new sale is hidden behind the notice of missing details', async () => {
  const visit = await openPage(await startServer())
  const { page, server } = visit
  const { api } = await createShop(visit)
  const [{ id: brand_id }] = await api('/catalogue/brands?category=phone')
  const [{ id: model_id }] = await api(`/catalogue/models?brand_id=${brand_id}&category=phone`)
  const phone = { brand_id, model_id, condition: 'used', pta_status: 'pta_approved', cost_price: 9000 }
  const { id } = await api('/devices/opening-stock', {
    ...phone,
    imei1: '358800000000010',
    asking_price: 12_000,
  })
  await page.goto(`${server.baseUrl}/sale/new?device=${id}`)
  await page.getByTestId('cart-line').waitFor()
  const { press, hidden } = watchFocus(page)
  for (let i = 0; i < 50; i++) await press('Tab')
  expect(hidden).toEqual([])
})

test('a keyboard user gets a focused heading, sees each focused element, and returns to the row that he opened', async () => {
  const visit = await openPage(await startServer(), { width: 360 })
  const { page, server, say } = visit
  await signUp(visit)
  const ask = await createOwnerClient(server)
  for (let i = 10; i < 22; i++)
    await ask('POST', '/parties', { name: `Customer ${i}`, phone: `030012345${i}`, kinds: ['customer'] })
  await page
    .getByRole('link', { name: say('nav.more') })
    .first()
    .click()
  await page.getByRole('button', { name: startingWith(say('party.title')) }).click()
  const heading = page.getByRole('heading', { level: 1 })
  const hasFocus = () => heading.evaluate((one) => one === document.activeElement)
  await expect.poll(hasFocus).toBe(true)
  expect(await page.title()).toBe(`${await heading.innerText()} · Hall Road Mobiles`)

  const row = page.locator('[data-opens]', { hasText: 'Customer 17' })
  const { press, hidden } = watchFocus(page)
  const isRowFocused = () => row.evaluate((one) => one === document.activeElement)
  for (let i = 0; i < 60 && !(await isRowFocused()); i++) await press('Tab')
  expect(await isRowFocused()).toBe(true)
  for (let i = 0; i < 6; i++) await press('Shift+Tab')
  for (let i = 0; i < 6; i++) await press('Tab')
  expect(hidden).toEqual([])
  // The name of each row's button contains the customer, so that a screen reader's user can tell the twelve buttons apart.
  expect(await page.getByRole('button', { name: `${say('del.rowEdit')} Customer 17` }).count()).toBe(1)

  await page.keyboard.press('Enter')
  await page.waitForURL('**/parties/*')
  await expect.poll(() => page.title()).toBe('Customer 17 · Hall Road Mobiles')
  await page.goBack()
  await expect.poll(isRowFocused).toBe(true)

  await page.getByLabel(say('party.searchPlaceholder')).fill('nobody of that name')
  await expect.poll(() => page.getByRole('status').innerText()).toBe(say('common.nothingFound'))
})

test('in Windows high contrast mode, selected buttons, active switches and the focused field are recognisable', async () => {
  const visit = await openPage(await startServer())
  const { page, server, say } = visit
  await signUp(visit)
  await page.emulateMedia({ forcedColors: 'active', reducedMotion: 'reduce' })

  await page.goto(`${server.baseUrl}/more/security`)
  const rule = page.getByRole('switch').first()
  const off = await rule.screenshot()
  await rule.click()
  await expect.poll(() => page.getByRole('status').innerText()).toBe(say('settings.saved'))
  expect(off.equals(await rule.screenshot())).toBe(false)

  await page.goto(`${server.baseUrl}/more/notifications?tab=settings`)
  const backgroundOf = (pressed: boolean) =>
    page
      .getByRole('button', { pressed })
      .first()
      .evaluate((button) => getComputedStyle(button).backgroundColor)
  expect(await backgroundOf(true)).not.toBe(await backgroundOf(false))
  const field = page.getByLabel(say('notif.ownerEmail'), { exact: true })
  await field.focus()
  expect(await field.evaluate((typed) => getComputedStyle(typed).outlineStyle)).toBe('solid')
})

test('a typed amount is parsed in every common spelling, or stays in the field with a validation error', async () => {
  const visit = await openPage(await startServer(), { width: 360 })
  const { page, server, say } = visit
  await signUp(visit)
  await page.goto(`${server.baseUrl}/expenses`)
  await page.getByRole('button', { name: say('expense.new') }).click()
  const field = page.getByRole('dialog').getByLabel(say('expense.amount'), { exact: true })
  for (const [text, rupees] of amountSpellings) {
    // The first tap selects the last number, so that typing replaces it.
    await field.tap()
    await page.keyboard.type(text)
    expect(await field.inputValue()).toBe(text)
    await field.blur()
    const left = [await field.inputValue(), await field.getAttribute('aria-invalid')]
    expect(left).toEqual(rupees === undefined ? [text, 'true'] : [rupees.toLocaleString('en-US'), null])
  }
})

test('the hisaab switches to the new day when the phone is unlocked the next morning', async () => {
  const visit = await openPage(await startServer(), { width: 390 })
  const { page, server, say } = visit
  await signUp(visit)
  const now = new Date()
  const waitForDayReport = (day: string) =>
    page.waitForRequest((request) => request.url().includes(`/reports/day?date_from=${day}`))
  await page.clock.setFixedTime(now.getTime() - 86_400_000)
  const evening = waitForDayReport(addDays(shopDay(now), -1))
  const isToday = page.getByRole('button', { name: say('counter.today'), exact: true, pressed: true })
  await page.goto(`${server.baseUrl}/hisaab`)
  await evening
  await page.getByTestId('day-sold').waitFor()
  await isToday.waitFor()

  const morning = waitForDayReport(shopDay(now))
  await page.clock.setFixedTime(now)
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await morning
  await isToday.waitFor()
})
