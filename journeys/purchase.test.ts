import { expect, test } from 'vitest'
import { openPage, startingWith, startServer } from './harness.ts'
import { createShop } from './page-actions.ts'

const devices = [
  { language: 'ur', width: 390 },
  { language: 'en', width: 1440 },
] as const

test.each(devices)(
  'a dealer’s bill keeps all its details through a reload and an edit ($language)',
  async (device) => {
    const visit = await openPage(await startServer(), device)
    const { page, server, say } = visit
    const { api, press, tap, write, chooseSeller, addPhone, putInStock } = await createShop(visit)
    const cable = await api('/accessories', { name: 'Type-C cable', category: 'cable', price: 300 })

    await chooseSeller('purchase.fromDealer', 'Hamza Traders')
    await addPhone('356938035643809', '40000')
    await tap('items.buyButton')
    await page.getByText('Type-C cable').click()
    await press(`${say('acc.units.dozen')} ×12`)
    await write('purchase.qty', '2')
    await write('purchase.unitCost', '1200')
    await tap('counter.udhaar')
    await write('counter.paidNowBuy', '10000')
    await tap('paym.online')
    await press('Easypaisa')
    await write('counter.promiseDateBuy', '2099-01-15')
    await tap('counter.moreBuyOptions')
    await write('common.discount', '400')
    await write('purchase.supplierInvoice', 'H-771')
    await write('purchase.extraCosts', '500')
    await write('purchase.extraNote', 'Rickshaw')
    await page.reload()
    await putInStock()
    expect(await page.getByText(say('purchase.verifyNow')).count()).toBe(0)

    const [{ id }] = await api('/purchases')
    const bought = await api(`/purchases/${id}`)
    expect(bought).toMatchObject({ total: 42_500, balance_due: 32_500, payment: { bank: 'Easypaisa' } })
    const unit = await api(`/devices/${bought.lines[0].device_id}`)

    await page.goto(`${server.baseUrl}/purchases`)
    await page.getByText('Hamza Traders').click()
    await tap('sedit.purchaseButton')
    await write('common.reason', 'Shelf forgotten')
    // The phone's IMEI is already in stock, but on this same bill. So the form must accept it.
    await page
      .getByRole('button', { name: startingWith(say('common.edit')) })
      .last()
      .click()
    await write('devx.askingOpt', '45000')
    await tap('common.save')
    await putInStock()

    const edited = await api(`/purchases/${(await api('/purchases'))[0].id}`)
    const sameBill = ({ id, no, lines, edited_by_name, bill_token, ...bill }: typeof bought) => ({
      ...bill,
      lines: lines.map(({ id, ...line }: { id: string }) => line),
    })
    expect(edited.id).not.toBe(id)
    expect(sameBill(edited)).toEqual(sameBill(bought))
    expect(await api(`/devices/${unit.id}`)).toEqual({
      ...unit,
      asking_price: 45_000,
      last_event_at: expect.any(String),
    })
    expect((await api(`/accessories/${cable.id}`)).qty).toBe(24)
  },
)

test.each(devices)(
  'a customer’s phone is bought with his ID card, photos and signature ($language)',
  async (device) => {
    const visit = await openPage(await startServer(), device)
    const { page, say } = visit
    const { api, tap, write, chooseSeller, addPhone, putInStock } = await createShop(visit)

    await chooseSeller('purchase.fromCustomer', 'Kashif Mehmood')
    await addPhone('356938035643809', '28000')
    await putInStock()
    await tap('purchase.verifyNow')

    await page.getByText('Kashif Mehmood').click()
    await write('verify.cnic', '3520212345671')
    const photo = { name: 'photo.png', mimeType: 'image/png', buffer: await page.screenshot() }
    for (const tile of ['cnicFront', 'cnicBack', 'sellerPhoto'])
      await page.getByTestId(`photo-verify.${tile}`).setInputFiles(photo)
    await page.getByTestId('photo-stored').nth(2).waitFor()
    await tap('verify.clear')
    await tap('common.save')
    await page.getByText(say('verify.declaration')).and(page.getByRole('alert').locator('*')).waitFor()
    await tap('verify.editAgain')

    const pad = page.getByTestId('signature-pad')
    await pad.evaluate((canvas) => canvas.scrollIntoView({ block: 'center' }))
    // Wait until the page accepts taps again: it ignores the second of two quick taps.
    await pad.hover()
    const { x, y } = (await pad.boundingBox())!
    await page.mouse.move(x + 30, y + 90)
    await page.mouse.down()
    for (let step = 1; step < 40; step++)
      await page.mouse.move(x + 30 + step * 6, y + 80 + 40 * Math.sin(step))
    await page.mouse.up()
    await tap('common.save')
    await page.getByText(say('verify.doneClear')).waitFor()
    expect(await api('/devices')).toMatchObject([{ verification_status: 'clear', condition: 'used' }])

    const opened = page.waitForEvent('popup')
    await tap('verify.printDeclaration')
    const paper = await opened
    await paper.getByText('35202-1234567-1').waitFor()
    expect(
      await paper.locator('.signed img').evaluate((signature: HTMLImageElement) => signature.naturalWidth),
    ).toBeGreaterThan(200)
  },
)
