import { beforeEach, expect, test, vi } from 'vitest'
import type { CashAccount } from '../../../contract/money/accounts.ts'
import { checkBooks } from '../../testing/books.ts'
import { replaceByOldData } from '../../testing/old-data.ts'
import { closeTestApp, signInAs, testApp } from '../../testing/shop.ts'
import { type Database, sql } from './database.ts'
import { migrate } from './migrations.ts'

let logLines: string[]
beforeEach(async () => {
  await closeTestApp()
  logLines = []
  vi.spyOn(console, 'log').mockImplementation((line) => void logLines.push(line))
})

async function openOldDatabase() {
  const { database } = await testApp()
  await replaceByOldData(database)
  return database
}

const isUpdated = (database: Database) =>
  database.transaction((tx) => tx.find(sql`select from migration where name = '225_column_names.sql'`))

const listOwners = (database: Database) =>
  database.transaction((tx) =>
    tx.list<{ user: string; shop: string }>(sql`
      select user_id as user, shop_id as shop from shop_member join app_user on app_user.id = user_id where role = 'owner'`),
  )

/**
 * Lists the columns, constraints, indexes, triggers and functions of the schema. Names of constraints are left out, because
 * renamed columns don't change them, and parentheses, because a dump has more of them.
 */
const listStructure = (database: Database) =>
  database.transaction(async (tx) => {
    const parts = await tx.list<{ part: string }>(sql`
      select concat_ws(' ', attrelid::regclass, attname, format_type(atttypid, atttypmod), attnotnull, attidentity, attgenerated,
        pg_get_expr(adbin, adrelid)) as part
      from pg_attribute join pg_class on pg_class.oid = attrelid left join pg_attrdef on adrelid = attrelid and adnum = attnum
      where relkind = 'r' and relnamespace = current_schema()::regnamespace and attnum > 0 and not attisdropped
      union all
      select conrelid::regclass || ' ' || pg_get_constraintdef(oid) from pg_constraint where connamespace = current_schema()::regnamespace
      union all
      select pg_get_indexdef(indexrelid) from pg_index join pg_class on pg_class.oid = indrelid
      where relnamespace = current_schema()::regnamespace
      union all
      select pg_get_triggerdef(pg_trigger.oid) from pg_trigger join pg_class on pg_class.oid = tgrelid
      where relnamespace = current_schema()::regnamespace and not tgisinternal
      union all
      select regexp_replace(pg_get_functiondef(oid), '\s*--[^\n]*', '', 'g') from pg_proc
      where pronamespace = current_schema()::regnamespace and proname <> 'now'`)
    return parts.map(({ part }) => part.replace(/[\s()]+/g, ' ')).sort()
  })

test('updating data of release 1.3.0 creates the current schema, and keeps the open debt of each document', async () => {
  const newTables = await listStructure((await testApp()).database)
  const database = await openOldDatabase()
  const listOpenDebts = (isDocumentSql = sql`true`) =>
    database.transaction((tx) =>
      tx.list(sql`
        select document_no, due_paisa, credit_paisa from debt where ${isDocumentSql} and due_paisa + credit_paisa > 0
        order by shop_id, document_id`),
    )
  const openDebts = await listOpenDebts()
  expect(openDebts.length).toBeGreaterThan(20)

  // Movements of release 1.0 have no valuation. Both shops used the average cost then, and one of them has changed its method
  // since.
  await database.transaction((tx) => tx.run(sql`update item_movement set valuation = null`))

  // Two servers start at the same time.
  await Promise.all([migrate(database), migrate(database)])
  expect(await listStructure(database)).toEqual(newTables)
  expect(
    await database.transaction((tx) => tx.list(sql`select distinct valuation from item_movement`)),
  ).toEqual([{ valuation: 'avg' }])
  expect(await listOpenDebts(sql`document_type not in ('payment', 'lending')`)).toEqual(openDebts)
  const owners = await listOwners(database)
  expect(owners).toHaveLength(2)
  const editedExpenses: string[] = []
  const listedKinds = new Set<string>()
  for (const { user, shop } of owners) {
    await checkBooks(shop)
    const owner = await signInAs(user, shop)
    const { counts, rows } = (await owner.get('/shop-audit/security?date_from=2025-03-01&date_to=2025-03-31'))
      .body
    for (const kind of Object.keys(counts)) listedKinds.add(kind)
    for (const { link, ref, before, after } of rows)
      if (link?.type === 'expense' && after) editedExpenses.push(`${ref}: ${before} → ${after}`)
  }
  for (const kind of ['void', 'discount', 'dated_back', 'transfer']) expect(listedKinds).toContain(kind)
  expect(editedExpenses.sort()).toEqual([
    'EXP-000001: 1246.5 → 1888.33',
    'EXP-000001: 647 → 1246.5',
    'EXP-000001: Shop repairs → Salaries',
    'EXP-000001: Shop supplies → Shop repairs',
    'EXP-000002: 1088.5 → 1253',
    'EXP-000002: Advertising → Lost or damaged stock',
  ])
  logLines = []
  await migrate(database)
  expect(logLines).toEqual([])
})

test('after the update, the account for cheques has its new name, unless the shop has renamed it', async () => {
  const database = await openOldDatabase()
  const [{ user, shop }] = (await listOwners(database)) as [{ user: string; shop: string }]
  await database.transaction((tx) =>
    tx.run(sql`
      insert into cash_account (shop_id, kind, name, opened_on) values (${shop}, 'cheque', 'Meezan cheques', '2025-01-01')`),
  )
  await migrate(database)
  const owner = await signInAs(user, shop)
  const accounts: CashAccount[] = (await owner.get('/ledger/accounts')).body
  expect(
    accounts.filter(({ kind }) => kind === 'cheque').map(({ name, name_ur }) => [name, name_ur]),
  ).toEqual([
    ['Cheques', 'چیک'],
    ['Meezan cheques', null],
  ])
})

test('after the update, receipts still show which repairs and len-den they have paid', async () => {
  const database = await openOldDatabase()
  await migrate(database)
  const receipts: string[] = []
  for (const { user, shop } of await listOwners(database)) {
    const owner = await signInAs(user, shop)
    for (const { id, no } of (await owner.get('/payments')).body) {
      const words = (await owner.get(`/payments/${id}/receipt`)).body
        .replace(/<[^>]*>/g, ' ')
        .replace(/\s+/g, ' ')
      const [, paidDocuments] = /Set against Amount Rs\. (.*) After this payment/.exec(words) ?? []
      if (paidDocuments && /\b(R|PAY)-/.test(paidDocuments)) receipts.push(`${no}: ${paidDocuments}`)
    }
  }
  expect(receipts.sort()).toEqual([
    'PAY-000010: R-000003 1,373',
    'PAY-000011: R-000004 330.50',
    'PAY-000014: R-000001 197.33 The khata 173.00 Total 370.33',
    'PAY-000017: Len-den PAY-000010 380.49',
    'PAY-000019: Len-den PAY-000010 770.02',
    'PAY-000021: R-000001 1.00 The khata 16,173.01 Total 16,174.01',
    'PAY-000022: R-000009 1,996.50',
    'PAY-000039: Len-den PAY-000036 9,070',
  ])
})

test('after the update, old repayments still settle their len-den, and a refunded advance needs no "Adjust"', async () => {
  const database = await openOldDatabase()
  const [{ user, shop }] = (await listOwners(database)) as [{ user: string; shop: string }]
  const party = await database.transaction(async (tx) => {
    const { id } = await tx.one<{ id: string }>(sql`
      insert into party (shop_id, name, kinds) values (${shop}, 'Usman', '{customer}') returning id`)
    // In this order: an advance, money lent to the customer, its repayment, and a refund of a part of the advance.
    await tx.run(sql`
      insert into payment (shop_id, no, party_id, direction, is_lending, amount_paisa, balance_after_paisa, day, at, method, cash_account_id, user_id)
      select ${shop}, 'OLD-' || day, ${id}, direction, is_lending, paisa, 0, day::date, day::date + time '12:00', 'cash',
        (select id from cash_account where shop_id = ${shop} limit 1), ${user}
      from (values ('2024-05-01', 'in', false, 500000), ('2024-05-02', 'out', true, 200000), ('2024-05-03', 'in', false, 200000),
        ('2024-05-04', 'out', false, 300000)) old (day, direction, is_lending, paisa)`)
    return id
  })
  await migrate(database)
  const owner = await signInAs(user, shop)
  const readOpenLending = async (day: string) =>
    (await owner.get(`/shop-audit/lending?as_of=${day}`)).body.as_of.owed_to_shop.amount
  expect([await readOpenLending('2024-05-02'), await readOpenLending('2024-05-03')]).toEqual([2000, 0])
  const nothing = { amount: 0 }
  expect((await owner.get(`/payments/lending/${party}`)).body.settle).toEqual({
    in: nothing,
    out: nothing,
    both: nothing,
  })
})

test.each([
  { data: 'a release before 1.3.0', latest: '221_schema', message: 'open it once with release 1.3.0' },
  { data: 'a newer release', latest: '999_later.sql', message: 'was written by a newer Veltora' },
])('data from $data is refused and not changed', async ({ latest, message }) => {
  const database = await openOldDatabase()
  await database.transaction(async (tx) => {
    await tx.run(sql`delete from migration`)
    await tx.run(sql`insert into migration (name) values (${latest})`)
  })
  await expect(migrate(database)).rejects.toThrow(message)
  expect(await isUpdated(database)).toBeUndefined()
})

test('if one migration fails, the whole update is rolled back', async () => {
  const database = await openOldDatabase()
  // The migration can't drop a table that a view uses.
  await database.transaction((tx) => tx.script('create view in_use as select * from kept_part'))
  await expect(migrate(database)).rejects.toThrow('228_leftovers.sql failed')
  expect(await isUpdated(database)).toBeUndefined()
})
