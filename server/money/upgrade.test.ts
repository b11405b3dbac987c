import { readdir, readFile } from 'node:fs/promises'
import { PGlite } from '@electric-sql/pglite'
import { createPgConfig } from '@electric-sql/pglite/node-postgres'
import pg from 'pg'
import { expect, onTestFinished, test } from 'vitest'
import { sql, wrapPool } from '../core/database/database.ts'
import { migrate } from '../core/database/migrations.ts'
import { recountStaleKhatas } from './recount.ts'

const id = (n: number) => `'00000000-0000-4000-8000-00000000000${n}'`

test('len-den that the first release had closed by earlier money is open again after the update', {
  timeout: 60_000,
}, async () => {
  const lite = await PGlite.create()
  const database = wrapPool(new pg.Pool({ ...(createPgConfig(lite) as object), max: 1 }), console.error)
  onTestFinished(() => database.close().then(() => lite.close()))
  const folder = new URL('../migrations/', import.meta.url)
  const firstRelease = (await readdir(folder)).filter((name) => name < '005').sort()
  const one = id(1)
  await database.transaction(async (tx) => {
    await tx.script(
      'create table migration (name text primary key, ran_at timestamptz not null default now())',
    )
    for (const name of firstRelease) {
      await tx.script(await readFile(new URL(name, folder), 'utf8'))
      await tx.run(sql`insert into migration (name) values (${name})`)
    }
    // He paid 10,000, of it 2,000 for an old balance; borrowed 3,000; then the payment was edited.
    await tx.script(`
      insert into business (id) values (${one});
      insert into shop (id, business_id, name) values (${one}, ${one}, 'Bilal Mobiles');
      insert into app_user (id, business_id, name, phone, role, password_hash) values (${one}, ${one}, 'Bilal', '03001234567', 'owner', '');
      insert into party (shop_id, id, name, kinds) values (${one}, ${one}, 'Ali', '{customer}');
      insert into cash_account (shop_id, id, kind, name, opened_on) values (${one}, ${one}, 'cash', 'Galla', '2025-05-01');
      insert into payment (shop_id, party_id, cash_account_id, user_id, method, day, id, no, direction, is_lending, amount_paisa,
        created_at, replaces_id, voided_at)
      select ${one}, ${one}, ${one}, ${one}, 'cash', '2025-05-01', * from (values
        (${id(1)}::uuid, 'PAY-1', 'in', false, 900000, '2025-05-01 09:00Z'::timestamptz, null::uuid, now()),
        (${id(2)}, 'PAY-2', 'out', true, 300000, '2025-05-01 10:00Z', null, null),
        (${id(3)}, 'PAY-3', 'in', false, 1000000, '2025-05-01 11:00Z', ${id(1)}, null)
      ) entered;
      insert into journal_entry (shop_id, id, type, day, at, document_id, party_id, user_id)
      select shop_id, id, 'payment', day, created_at, id, party_id, user_id from payment;
      insert into journal_line (shop_id, entry_id, day, account, party_id, khata_movement, debit_paisa, credit_paisa)
      select shop_id, id, day, line.* from payment cross join lateral (values
        ('people', party_id, 'other', (direction = 'out')::int * amount_paisa, (direction = 'in')::int * amount_paisa),
        ('equity', null, null, (direction = 'in')::int * amount_paisa, (direction = 'out')::int * amount_paisa)
      ) line;
      insert into debt values (${one}, 'opening_balance', ${one}, 'OLD-1', ${one}, 'in', '2025-05-01', 200000, 200000);
      insert into allocation (shop_id, payment_id, document_id, amount_paisa, adjusted) values (${one}, ${id(3)}, ${one}, 200000, false)`)
  })

  await migrate(database)
  await recountStaleKhatas(database)
  await database.snapshot(async (tx) => {
    expect(await tx.list(sql`select open_paisa, allocated_paisa from payment order by no`)).toEqual([
      { open_paisa: 0, allocated_paisa: 0 },
      { open_paisa: 300_000, allocated_paisa: 0 },
      { open_paisa: 0, allocated_paisa: 200_000 },
    ])
    expect(await tx.list(sql`select party_id from stale_count`)).toEqual([])
  })
})
