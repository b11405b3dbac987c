/*
 * Exports the listed parties of one shop as a table with contact details and balances. The route
 * creates the paper, reads the rows through peopleBlocks, logs the export and then builds the
 * report, with the reads and the log on the same transaction.
 */
import type { Day } from '../../../contract/days.ts'
import type { Paisa } from '../../../contract/money.ts'
import type { PartyKind } from '../../../contract/parties.ts'
import { logActivity } from '../../core/activity.ts'
import { listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import { type Block, column, table } from '../../core/documents/content.ts'
import { type BilingualText, bilingualName, createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { defineRoutes, ownerOrManager } from '../../core/http/requests.ts'
import { shopDaySql } from '../../core/periods.ts'
import { isPartyListedSql } from '../../parties/parties.ts'

/** A list of all people with whom the shop deals, including those whose balance is 0. */
export const peopleList = defineRoutes((on) => {
  on.get('/exports/parties', { who: ownerOrManager }, async (tx, asker, query) => {
    const paper = await createPaper(tx, asker, query)
    // The rows are read before the log entry is written, so a failing query stops the export
    // before it is logged.
    const content = await peopleBlocks(tx, asker.shop)
    // Log the export, because the file contains everybody's phone number.
    await logActivity(tx, asker, { action: 'export', entity: 'party', ref: `people.${query.format}` })
    return exportReport(paper, {
      title: { en: 'People', ur: 'لوگ' },
      period: { as_of: asker.day },
      content,
    })
  })
})

/**
 * Names the party table, so the query that uses it must select from party under that name.
 */
const addedOnSql = shopDaySql(sql`party.created_at`)

/**
 * The Record type makes the compiler demand words for a newly added kind.
 */
const kindWords: Record<PartyKind, BilingualText> = {
  customer: { en: 'Customer', ur: 'گاہک' },
  supplier: { en: 'Dealer', ur: 'ڈیلر' },
  shop: { en: 'Shop', ur: 'دکان' },
  technician: { en: 'Technician', ur: 'ٹیکنیشن' },
}

interface Person {
  name: string
  name_ur: string | null
  phone: string | null
  kinds: PartyKind[]
  city: string | null
  /**
   * Positive if the person owes the shop, negative if the shop owes the person.
   */
  balance_paisa: Paisa
  added_on: Day
}

/**
 * The id breaks ties between equal names, so the order is the same in every export.
 */
async function peopleBlocks(tx: Transaction, shop: string): Promise<Block[]> {
  const people = await listViaJson<Person>(
    tx,
    sql`
    select name, name_ur, phone, kinds, city, balance_paisa, ${addedOnSql} as added_on
    from party where shop_id = ${shop} and ${isPartyListedSql} order by lower(name), id`,
  )
  // A person can have several kinds: customer and supplier become "Customer, Dealer". The Urdu
  // text uses its own comma.
  const describeKinds = ({ kinds }: Person) => ({
    en: kinds.map((kind) => kindWords[kind].en).join(', '),
    ur: kinds.map((kind) => kindWords[kind].ur).join('، '),
  })
  // The signed balance is split into two columns. A balance of -250000 leaves To get empty and
  // puts 250000 under To give. A balance of 0 turns into null in both, so settled people show no
  // amount.
  return [
    table(people, [
      column('text', 'Name', 'نام', (person) => bilingualName(person.name, person.name_ur)),
      column('code', 'Phone', 'فون', (person) => person.phone),
      column('text', 'Kind', 'قسم', describeKinds),
      column('text', 'City', 'شہر', (person) => person.city),
      column('money', 'To get', 'لینے ہیں', (person) => Math.max(person.balance_paisa, 0) || null, {
        total: 'sum',
      }),
      column('money', 'To give', 'دینے ہیں', (person) => Math.max(-person.balance_paisa, 0) || null, {
        total: 'sum',
      }),
      column('day', 'Since', 'کب سے', (person) => person.added_on),
    ]),
  ]
}
