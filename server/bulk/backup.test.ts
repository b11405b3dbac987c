/*
 * Checks the backup from two sides. The first test compares the lists of tables in the code with
 * the real schema. The second plants recognisable texts in secret columns, in messages and in a
 * second shop, downloads the archive, and searches the unzipped files for them.
 */
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { sql } from '../core/database/database.ts'
import { download } from '../testing/downloads.ts'
import { addParty, enterPhone, sell, unitLine } from '../testing/goods.ts'
import { createUploadForm, startShop, testApp } from '../testing/shop.ts'
import { excludedTables, listTables, tableFilters } from './backup.ts'

test('every database table is either in the backup or listed as excluded', async () => {
  const tables = await (await testApp()).database.snapshot(listTables)
  const named = [...Object.keys(tableFilters), ...excludedTables]
  // A table with a `shop_id` needs no entry, because `rowFilterSql` filters it by that column. A
  // new table without one fails here, and its name appears in the difference.
  expect(tables.filter(({ name, columns }) => !columns.includes('shop_id') && !named.includes(name))).toEqual(
    [],
  )
  // The reverse check: a listed name that matches no table fails, for example after a table is
  // renamed.
  expect(tables.map(({ name }) => name)).toEqual(expect.arrayContaining(named))
})

test("the backup contains the shop's own data and pictures, but no secrets and no data of other shops", async () => {
  const shop = await startShop()
  await addParty((await startShop('Neighbour')).owner, "Neighbour's customer")
  const phone = await enterPhone(shop.owner)
  await sell(shop.owner, { devices: [unitLine(phone, 45_000)], paid: 45_000 })
  // With `latin1`, \x89 stays one byte. UTF-8 would make two of it and break the PNG signature.
  const picture = Buffer.from('\x89PNG\r\n\x1a\nlogo', 'latin1')
  const { path } = (await shop.owner.post('/files', ...(await createUploadForm(picture, 'logo.png')))).body
  const token = await (await testApp()).database.transaction(async (tx) => {
    const { public_token } = await tx.one<{ public_token: string }>(
      sql`select public_token from sale where shop_id = ${shop.id}`,
    )
    await tx.run(
      sql`update app_user set password_hash = 'SECRET', pin_hash = 'SECRET' where id = ${shop.owner.id}`,
    )
    await tx.run(
      sql`insert into fbr_setting (shop_id, enabled, env, sealed_token, kinds) values (${shop.id}, false, 'sandbox', 'SECRET', '{}')`,
    )
    // `readTable` reads 500 rows at a time, so 2001 messages need at least five queries, each
    // continuing after the last key.
    await tx.run(sql`
      insert into message (shop_id, channel, topic, recipient, body, status, owner_only)
      select ${shop.id}::uuid, 'whatsapp', 'sale', '03001234567', ${`Your bill: http://shop/b/${public_token}`}, 'sent', false
      from generate_series(1, 2001)`)
    return public_token
  })

  expect((await (await shop.hire('manager')).get('/plan/backup')).status).toBe(403)
  const files = unzipSync(await download(shop, '/plan/backup'))
  const table = (name: string) => JSON.parse(strFromU8(files[`tables/${name}.json`]!))
  expect(table('device')).toMatchObject([{ imei1: phone.imei1, status: 'sold' }])
  expect(table('sale')).toMatchObject([{ total_paisa: 4_500_000 }])
  expect(table('message').length).toBeGreaterThan(2000)
  expect(Buffer.from(files[`pictures/${path}`]!)).toEqual(picture)
  // The path is an array, because a dot in a plain string would mean a nested property.
  expect(files).not.toHaveProperty(['tables/ledger_day.json'])
  const all = Object.values(files)
    .map((bytes) => strFromU8(bytes))
    .join()
  for (const absent of ['SECRET', 'Neighbour', token]) expect(all.includes(absent), absent).toBe(false)
})
