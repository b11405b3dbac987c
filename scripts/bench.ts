import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import pg from 'pg'
import { buildApp } from '../server/app.ts'
import { type Database, sql } from '../server/core/database/database.ts'
import { openDatabase } from '../server/core/database/open-database.ts'
import { readEnvironment } from '../server/core/environment.ts'

/**
 * How fast a shop with years of trade answers: `npm run bench`. Each request goes through HTTP to a server on the
 * embedded database, with commits that reach the disk; beside it stands what the database alone took of that time.
 * The same for a tenth of the data shows how it grows. The table goes into docs/benchmark.md.
 */
const sizes = [
  { people: 1_000, lines: 30_000 },
  { people: 10_000, lines: 300_000 },
]
const rounds = 60

interface Shop {
  ask: (method: string, path: string, body?: unknown) => Promise<string>
  someone: () => string
  busiest: string
  drawer: string
}
type Work = (shop: Shop) => Promise<unknown>

const readPartyPage = ({ ask }: Shop, id: string) =>
  Promise.all(
    [
      `parties/${id}`,
      `ledger/parties/${id}/statement`,
      `payments/lending/${id}`,
      `ledger/parties/${id}/opening-balances`,
    ].map((path) => ask('GET', path)),
  )

const measures: Record<string, Work> = {
  'a payment is saved': ({ ask, someone }) =>
    ask('POST', 'payments', { party_id: someone(), direction: 'in', amount: 1_250 }),
  "a person's page (4 requests)": (shop) => readPartyPage(shop, shop.someone()),
  "the busiest person's page": (shop) => readPartyPage(shop, shop.busiest),
  'the whole list of people': ({ ask }) => ask('GET', 'parties'),
  'people whose khata is open': ({ ask }) => ask('GET', 'parties?with_balance=true'),
  'a search by some digits of a phone': ({ ask }) => ask('GET', 'parties?q=31279'),
  'the home screen': ({ ask }) => ask('GET', 'reports/dashboard'),
  'the list of payments': ({ ask }) => ask('GET', 'payments'),
  "the drawer's book": ({ ask, drawer }) => ask('GET', `ledger/accounts/${drawer}/book`),
  'who is to be reminded': ({ ask }) => ask('GET', 'notifications/reminders?min_days=15'),
}

const inDatabase = countDatabaseTime()
const results = new Map<string, string[]>(Object.keys(measures).map((name) => [name, []]))
for (const size of sizes) {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-bench-'))
  const environment = readEnvironment({ DATA_DIR: folder })
  const database = await openDatabase(environment)
  const server = await buildApp(database, environment)
  const address = await server.listen({ port: 0, host: '127.0.0.1' })
  try {
    const shop = await fillShop(database, address, size)
    for (const [name, work] of Object.entries(measures)) {
      // The first ones read the data from the disk and plan the statements.
      for (let warm = 0; warm < 5; warm++) await work(shop)
      const times: [number, number][] = []
      for (let round = 0; round < rounds; round++) {
        inDatabase.milliseconds = 0
        const start = performance.now()
        await work(shop)
        times.push([performance.now() - start, inDatabase.milliseconds])
      }
      results.get(name)?.push(median(times.map(([all]) => all)), median(times.map(([, part]) => part)))
    }
  } finally {
    await server.close()
    await database.close()
    await rm(folder, { recursive: true })
  }
}

const title = (size: (typeof sizes)[number]) =>
  `${size.people.toLocaleString('en')} people, ${size.lines.toLocaleString('en')} lines`
const table = [
  `| median of ${rounds}, in ms | ${sizes.map((size) => `${title(size)} | of it database`).join(' | ')} |`,
  `|---|${'--:|'.repeat(2 * sizes.length)}`,
  ...[...results].map(([name, times]) => `| ${name} | ${times.join(' | ')} |`),
].join('\n')
console.log(table)
await writeFile(
  new URL('../docs/benchmark.md', import.meta.url),
  `# How fast a shop answers\n\nWritten by \`npm run bench\`: requests through HTTP to one server on the embedded database, one at a time.\n\n${table}\n`,
)

function median(times: number[]) {
  const middle = times.sort((a, b) => a - b)[Math.floor(times.length / 2)] ?? 0
  return middle.toFixed(1)
}

/** Adds up what statements take, from being sent to their answer. */
function countDatabaseTime() {
  const counted = { milliseconds: 0 }
  const query = pg.Client.prototype.query as (...statement: unknown[]) => Promise<unknown>
  pg.Client.prototype.query = async function (this: pg.Client, ...statement: unknown[]) {
    const start = performance.now()
    try {
      return await query.apply(this, statement)
    } finally {
      counted.milliseconds += performance.now() - start
    }
  } as typeof pg.Client.prototype.query
  return counted
}

async function fillShop(
  database: Database,
  address: string,
  { people, lines }: (typeof sizes)[number],
): Promise<Shop> {
  const headers: Record<string, string> = { 'x-device-key': 'the benchmark is a device too' }
  const ask: Shop['ask'] = async (method, path, body) => {
    const answer = await fetch(`${address}/api/v1/${path}`, {
      method,
      headers: { ...headers, ...(body ? { 'content-type': 'application/json' } : {}) },
      ...(body ? { body: JSON.stringify(body) } : {}),
    })
    const text = await answer.text()
    if (!answer.ok) throw new Error(`${method} ${path}: ${text}`)
    return text
  }
  const owner = {
    shop_name: 'Bench Mobiles',
    owner_name: 'Bilal',
    city: 'Lahore',
    phone: '03001234567',
    password: 'benchmark',
  }
  const { tokens, me } = JSON.parse(await ask('POST', 'auth/signup', { ...owner, locale: 'en' })) as {
    tokens: { access_token: string }
    me: { active_shop_id: string; user: { id: string } }
  }
  const shop = me.active_shop_id
  headers.authorization = `Bearer ${tokens.access_token}`
  headers['x-shop-id'] = shop
  const [drawer] = JSON.parse(await ask('GET', 'ledger/accounts')) as { id: string }[]

  await database.transaction(async (tx) => {
    await tx.run(sql`
      insert into party (shop_id, name, phone, city, kinds)
      select ${shop}, 'Customer ' || n, '0' || 3120000000 + n * 7919, 'Lahore', array['customer']
      from generate_series(1, ${people}::int) n`)
    // Some people deal every day and most now and then: the first have far more payments than the last.
    await tx.run(sql`
      with known as (select array_agg(id) as ids from party where shop_id = ${shop})
      insert into payment (shop_id, no, party_id, direction, is_lending, amount_paisa, day, at, method, cash_account_id, user_id,
        balance_after_paisa)
      select ${shop}, 'OLD-' || n, ids[1 + floor(${people} * power(random(), 2))::int], case when n % 2 = 0 then 'in' else 'out' end,
        false, 100 * ceil(random() * 50000), current_date - (n % 1000), now(), 'cash', ${drawer?.id}::uuid, ${me.user.id}, 0
      from known, generate_series(1, ${lines / 2}::int) n`)
    await tx.run(sql`
      insert into journal_entry (shop_id, type, day, at, document_id, document_no, party_id, user_id)
      select shop_id, 'payment', day, day, id, no, party_id, user_id from payment where shop_id = ${shop}`)
    await tx.run(sql`
      insert into journal_line (shop_id, entry_id, day, account, party_id, khata_movement, cash_account_id, money_reason,
        debit_paisa, credit_paisa)
      select entry.shop_id, entry.id, entry.day, line.*
      from journal_entry entry join payment on payment.shop_id = entry.shop_id and payment.id = document_id
      cross join lateral (values
        ('people', payment.party_id, 'paid', null, null, (direction = 'out')::int * amount_paisa, (direction = 'in')::int * amount_paisa),
        ('cash', null, null, cash_account_id, 'paid_to_people', (direction = 'in')::int * amount_paisa, (direction = 'out')::int * amount_paisa)
      ) line
      where entry.shop_id = ${shop}`)
    await tx.run(sql`
      update party set balance_paisa = paisa, last_entry_on = last_day
      from (
        select party_id, sum(debit_paisa - credit_paisa) as paisa, max(day) as last_day from journal_line
        where shop_id = ${shop} group by party_id
      ) moved
      where shop_id = ${shop} and id = party_id`)
    await tx.run(sql`
      update cash_account set balance_paisa = (
        select sum(debit_paisa - credit_paisa) from journal_line where shop_id = ${shop} and cash_account_id = ${drawer?.id}
      ) where shop_id = ${shop} and id = ${drawer?.id}`)
  })
  await database.transaction((tx) => tx.script('analyze'))

  const ids = await database.transaction((tx) =>
    tx.list<{ id: string }>(sql`
      select party_id as id from journal_line where shop_id = ${shop} and party_id is not null
      group by party_id order by count(*) desc`),
  )
  return {
    ask,
    someone: () => ids[Math.floor(Math.random() * ids.length)]!.id,
    busiest: ids[0]!.id,
    drawer: drawer!.id,
  }
}
