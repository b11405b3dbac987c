/*
 * Creates the shop by a normal signup through the app, then writes the mass of records with SQL.
 * The order matters: people come first, then their payments, and the journal, debts, settlements
 * and balances are all derived from those payments. Everything after the signup is one
 * transaction, so a failure leaves no half-filled books.
 */
import { buildApp } from '../../server/app.ts'
import { sql } from '../../server/core/database/database.ts'
import { openDatabase } from '../../server/core/database/open-database.ts'
import { readEnvironment } from '../../server/core/environment.ts'
import { signIn } from '../demo/staff.ts'
import { ownerPhone, password } from './shop.ts'

/* Fills a folder with a shop that has only payments, 15 for each of the given number of people. Nearly every khata stays open. */

const [folder, count] = process.argv.slice(2)
const people = Number(count)
const environment = readEnvironment({ DATA_DIR: folder })
const database = await openDatabase(environment)
const app = await buildApp(database, environment)
const signup = { shop_name: 'Bench Mobiles', owner_name: 'Bilal', city: 'Lahore', locale: 'en' }
await signIn(app, '/auth/signup', { ...signup, phone: ownerPhone, password })

await database.transaction(async (tx) => {
  // The two tables are joined without a condition. This gives a single row only because the signup
  // has just created one user and one default cash account.
  const { shop, user, drawer } = await tx.one<{ shop: string; user: string; drawer: string }>(sql`
    select shop_id as shop, app_user.id as user, cash_account.id as drawer from app_user, cash_account where is_default`)
  // The phones rise with `n`, and the next insert sorts the ids by phone, so place 1 is "Customer
  // 1". Squaring the random number favours low places: of 1,000 people, a draw of 0.5 picks number
  // 251, and "Customer 1" gets about one payment in 32. `openKhataShop` relies on this when it
  // takes that name as the busiest.
  await tx.run(sql`
    insert into party (shop_id, name, phone, city, kinds)
    select ${shop}, 'Customer ' || n, '0' || 3120000000 + n * 7919, 'Lahore', array['customer']
    from generate_series(1, ${people}::int) n`)
  // Some people get many payments, most get few, as in a real shop.
  await tx.run(sql`
    with known as (select array_agg(id order by phone) as ids from party)
    insert into payment (shop_id, no, party_id, direction, is_lending, amount_paisa, day, at, method, cash_account_id, user_id,
      balance_after_paisa)
    select ${shop}, 'OLD-' || n, ids[1 + floor(${people} * power(random(), 2))::int], case when n % 2 = 0 then 'in' else 'out' end,
      false, 100 * ceil(random() * 50000), current_date - (n % 1000), now(), 'cash', ${drawer}::uuid, ${user}, 0
    from known, generate_series(1, ${people * 15}::int) n`)
  // Each payment gets two journal lines that balance, one for the person and one for cash. For
  // settlements, each debt covers a stretch of a running total per person and direction, and the
  // overlap of two stretches is the settled amount. Debts of 100 and 50 cover 0–100 and 100–150;
  // against one of 120 the other way, they settle 100 and 20, and 30 stays open. The balances come
  // last, because they are sums of the journal lines.
  await tx.script(`
    insert into journal_entry (shop_id, type, day, at, document_id, document_no, party_id, user_id)
    select shop_id, 'payment', day, day, id, no, party_id, user_id from payment;

    insert into journal_line (shop_id, entry_id, day, account, party_id, khata_movement, cash_account_id, money_reason,
      debit_paisa, credit_paisa)
    select entry.shop_id, entry.id, entry.day, line.*
    from journal_entry entry join payment on payment.shop_id = entry.shop_id and payment.id = document_id
    cross join lateral (values
      ('people', payment.party_id, 'paid', null, null, (direction = 'out')::int * amount_paisa, (direction = 'in')::int * amount_paisa),
      ('cash', null, null, cash_account_id, 'paid_to_people', (direction = 'in')::int * amount_paisa, (direction = 'out')::int * amount_paisa)
    ) line;

    insert into debt (shop_id, document_type, document_id, document_no, party_id, direction, day, created_at, amount_paisa)
    select shop_id, 'payment', id, no, party_id, case direction when 'in' then 'out' else 'in' end, day, at, amount_paisa
    from payment;

    -- Set what each person has paid and got against each other, the oldest first.
    with summed as (
      select *, sum(amount_paisa) over (partition by party_id, direction order by day, document_id) as end_paisa from debt
    ),
    positioned as (select *, end_paisa - amount_paisa as start_paisa from summed)
    insert into settlement (shop_id, party_id, debit_id, credit_id, amount_paisa, made_by, at)
    select shop_id, party_id, debit.document_id, credit.document_id,
      least(debit.end_paisa, credit.end_paisa) - greatest(debit.start_paisa, credit.start_paisa),
      case when debit.day > credit.day then debit.document_id else credit.document_id end, now()
    from positioned debit join positioned credit using (shop_id, party_id)
    where debit.direction = 'in' and credit.direction = 'out'
      and debit.end_paisa > credit.start_paisa and credit.end_paisa > debit.start_paisa;

    update party set balance_paisa = paisa, last_entry_on = last_day
    from (select party_id, sum(debit_paisa - credit_paisa) as paisa, max(day) as last_day from journal_line group by party_id) moved
    where id = party_id;

    update cash_account set balance_paisa = (select sum(debit_paisa - credit_paisa) from journal_line where account = 'cash')
    where is_default;
    analyze`)
})
// The app works on the database that was passed to it, so it is closed first.
await app.close()
await database.close()
