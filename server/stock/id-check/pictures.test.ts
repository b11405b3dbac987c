import { mkdtemp, rm, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { UnitTimelineEntry } from '../../../contract/stock/unit-page.ts'
import { sql } from '../../core/database/database.ts'
import { createFileStore } from '../../core/files.ts'
import { addParty, buy, expectOk, phoneLine } from '../../testing/goods.ts'
import { startShop, testApp } from '../../testing/shop.ts'
import { deleteUnusedPictures, pictureColumnsByTable } from './pictures.ts'

test('ID photos are deleted when no record uses them any more, but not when the purchase is deleted', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-pictures-'))
  const files = createFileStore(folder)
  const { id, owner } = await startShop()
  const { database } = await testApp()
  const saveAgedPicture = async (daysAgo: number) => {
    const path = await files.savePicture(id, Buffer.from('\xff\xd8\xff picture', 'latin1'))
    const at = Date.now() / 1000 - daysAgo * 86_400
    await utimes(join(folder, id, path), at, at)
    return path
  }
  const cleanUpAndList = async () => {
    await deleteUnusedPictures(database, files)
    return new Set(await files.list(id))
  }

  const seller = await addParty(owner, 'Kashif')
  const bill = await buy(owner, {
    kind: 'walk_in',
    party_id: seller.id,
    devices: [await phoneLine(30_000, { condition: 'used' })],
  })
  const [logo, front, back, signature, phone] = await Promise.all([9, 9, 9, 9, 9].map(saveAgedPicture))
  await database.transaction((tx) =>
    tx.run(sql`
      update shop set settings = settings || ${JSON.stringify({ logo_path: logo })}::jsonb where id = ${id}`),
  )
  const check = `/devices/${bill.lines[0]!.device_id}/verification`
  const papers = { cnic_front_path: front, declaration_path: signature, device_photos: [phone] }
  await expectOk(owner.put(check, { ...papers, cnic_back_path: back }))
  const unsaved = await saveAgedPicture(1)
  await saveAgedPicture(9)
  expect(await cleanUpAndList()).toEqual(new Set([logo, front, back, signature, phone, unsaved]))

  await expectOk(owner.put(check, papers))
  expect(await cleanUpAndList()).toEqual(new Set([logo, front, signature, phone, unsaved]))
  await expectOk(owner.post(`/purchases/${bill.id}/void`, { reason: 'He wants it back' }))
  expect(await cleanUpAndList()).toEqual(new Set([logo, front, signature, phone, unsaved]))
  await rm(folder, { recursive: true })
})

test('the cleanup of unused pictures knows every database column that contains a picture', async () => {
  const { database } = await testApp()
  const columns = await database.snapshot((tx) =>
    tx.list<{ table: string; column: string }>(sql`
      select table_name as table, column_name as column from information_schema.columns
      where table_schema not in ('pg_catalog', 'information_schema') and column_name ~ '(^|_)(path|photo|picture|image|scan)s?(_|$)'`),
  )
  const isKnown = ({ table, column }: (typeof columns)[number]) =>
    Object.entries(pictureColumnsByTable).some(([name, paths]) => name === table && paths.includes(column))
  expect(columns.filter(isKnown)).toHaveLength(6)
  expect(columns.filter((column) => !isKnown(column))).toEqual([])
})

test('a phone whose purchase is deleted and entered again needs a new ID check, and its history keeps the old papers', async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Kashif')
  const purchase = {
    kind: 'walk_in' as const,
    party_id,
    devices: [await phoneLine(30_000, { condition: 'used' })],
  }
  const { id, lines } = await buy(owner, purchase)
  const unit = `/devices/${lines[0]!.device_id}`
  const papers = { cnic_front_path: 'front.jpg', cnic_no: '35202-7654321-3' }
  await expectOk(owner.put(`${unit}/verification`, papers))
  await expectOk(owner.post(`/purchases/${id}/void`, { reason: 'A mistake' }))
  await buy(owner, purchase)

  expect((await owner.get(`${unit}/verification`)).status).toBe(404)
  const timeline: UnitTimelineEntry[] = (await owner.get(`${unit}/money`)).body.timeline
  const { check } = timeline.find(({ event }) => event === 'verified')!
  expect((await owner.get(`${unit}/verification?at=${check}`)).body).toMatchObject({
    ...papers,
    seller: { name: 'Kashif' },
    is_past: true,
  })
})

test('the cleanup of unused pictures keeps a picture that a branch added to a phone from its home shop', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-pictures-'))
  const files = createFileStore(folder)
  const { owner, openBranch } = await startShop()
  const branch = await openBranch()
  const { database } = await testApp()
  const kashif = await addParty(owner, 'Kashif')
  const devices = [await phoneLine(30_000, { condition: 'used' })]
  const bill = await buy(owner, { kind: 'walk_in', party_id: kashif.id, devices })
  const transfer = { to_shop_id: branch.id, devices: [bill.lines[0]!.device_id] }
  const { id } = await expectOk<{ id: string }>(owner.post('/transfers', transfer))
  const there = (await branch.owner.get(`/transfers/${id}`)).body.lines[0].device_id
  const path = await files.savePicture(branch.id, Buffer.from('\xff\xd8\xff picture', 'latin1'))
  const at = Date.now() / 1000 - 9 * 86_400
  await utimes(join(folder, branch.id, path), at, at)
  await expectOk(branch.owner.put(`/devices/${there}/verification`, { cnic_front_path: path }))
  await deleteUnusedPictures(database, files)
  expect(await files.list(branch.id)).toEqual([path])
  await rm(folder, { recursive: true })
})
