import type { Party } from '../../contract/parties.ts'
import {
  isLongEnoughForAddress,
  removeRespectWords,
  soundOfSearchWord,
  soundOfUrduWord,
  splitSearch,
} from '../../contract/search.ts'
import { phoneForApi } from '../../contract/typed/phones.ts'
import { readKhata } from '../books/khata.ts'
import { logActivity } from '../core/activity.ts'
import {
  deleteIfUnused,
  emptySql,
  joinSql,
  listJsonChunks,
  type Sql,
  setClause,
  sql,
  type Transaction,
} from '../core/database/database.ts'
import { JsonAnswer } from '../core/http/answers.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { redirectUnsentMessages } from '../core/messages.ts'

export const parties = defineRoutes((on) => {
  on.get('/parties', { who: shopStaff }, (tx, asker, filter) => listParties(tx, asker.shop, filter))
  on.get('/parties/by-phone/:phone', { who: shopStaff }, async (tx, asker, { phone }) =>
    readParty(tx, sql`shop_id = ${asker.shop} and phone = ${phoneForApi(phone)} and deleted_at is null`),
  )
  on.get('/parties/:id', { who: shopStaff }, (tx, asker, { id }) =>
    readParty(tx, sql`shop_id = ${asker.shop} and id = ${id}`),
  )
  on.post('/parties', { who: shopStaff, idempotent: true }, addParty)
  on.patch('/parties/:id', { who: shopStaff }, changeParty)
  on.delete('/parties/:id', { who: ownerOrManager }, deleteParty)
})

/** A party's balance without money that the shop has borrowed. If it is negative, that much can pay the party's next bill. */
export const billsBalancePaisaSql = sql`(balance_paisa + (
  select coalesce(sum(due_paisa), 0)::bigint from debt
  where debt.shop_id = party.shop_id and party_id = party.id and document_type = 'lending' and direction = 'out' and due_paisa > 0
))`

// The columns of the contract's `Party`.
const partyColumns = sql`
  id, name, name_ur, phone, whatsapp, cnic, city, address, notes, kinds, wholesale, rupees(balance_paisa) as balance,
  rupees(${billsBalancePaisaSql}) as bills_balance`

/** A deleted party is still listed while its balance isn't 0. */
export const isPartyListedSql = sql`(party.deleted_at is null or party.balance_paisa <> 0)`

/** SQL for a detail by which parties with the same name differ: the phone number, otherwise the address, otherwise the CNIC. */
export const phoneOrCitySql = sql`
  coalesce(party.phone, nullif(concat_ws(', ', party.address, party.city), ''), party.cnic)`

const searchedTextSql = sql`party.names || ' ' || party.places || ' ' || party.digits`

/** A search uses only this many words: nobody types more, and each word is compared with every party. */
const maxSearchWords = 8

/**
 * Lists the parties that match a search. Includes names that only sound like the typed words, so that nobody enters a customer a
 * second time. `first`: parties of this kind are sorted first. `as_written`: a word in Latin letters must be spelled as in the
 * name.
 */
async function listParties(
  tx: Transaction,
  shop: string,
  { q, kind, first, with_balance, as_written }: RequestTo<'GET /parties'>,
) {
  const name = removeRespectWords(q ?? '')
  const partiesSql = sql`
    select ${partyColumns} from party
    where shop_id = ${shop}
      and ${isPartyListedSql}
      ${kind ? sql`and ${kind} = any(kinds)` : emptySql}
      ${with_balance ? sql`and balance_paisa <> 0` : emptySql}
      ${name ? sql`and ${as_written ? partyMatchesSql(name) : partySoundsLikeSql(name)}` : emptySql}
    order by ${first ? sql`(${first} = any(kinds)) desc,` : emptySql} ${q ? sql`${matchRankSql(q)} desc, ${containsTypedNameSql(name)} desc,` : emptySql} ${with_balance ? sql`abs(balance_paisa) desc,` : emptySql} last_dealt_at desc, id`
  return new JsonAnswer(await listJsonChunks(tx, partiesSql))
}

/**
 * SQL that is true for a party that matches a search: each word must occur in the party's names, city, address or numbers. A search
 * of one or two letters ignores cities and addresses, because it would match too many.
 */
export const partyMatchesSql = (q: string) =>
  isLongEnoughForAddress(q) ? containsWordsSql(searchedTextSql, q) : partyNameMatchesSql(q)

/**
 * SQL that is true for a party that matches a search, even if a name only sounds like the typed one: Mohammad for "Muhammad",
 * شاہد for "Shahid".
 */
export const partySoundsLikeSql = (q: string) =>
  isLongEnoughForAddress(q) ? containsWordsSql(searchedTextSql, q, soundOfSearchWord) : partyNameMatchesSql(q)

const containsTypedNameSql = (q: string) =>
  sql`strpos(' ' || party.names || ' ', ${` ${splitSearch(q).join(' ')} `}) > 0`

/** Ranks the matches of a search: "m ali" finds "M. Ali" before "Ali Muhammad", and "ali bhai" (brother) "Ali Bhai" before "Ali". */
const matchRankSql = (q: string) =>
  isLongEnoughForAddress(q) && splitSearch(q).some(soundOfSearchWord)
    ? sql`(${partyMatchesSql(q)})::int + (${containsTypedNameSql(q)})::int`
    : sql`(${containsTypedNameSql(q)})::int`

/** SQL that is true for a party whose names or numbers match a search. */
export const partyNameMatchesSql = (q: string) =>
  containsWordsSql(sql`' ' || party.names || ' ' || party.digits || ' '`, q)

function containsWordsSql(text: Sql, q: string, getSound = soundOfUrduWord): Sql {
  const containsWordSql = (word: string) => {
    const sound = getSound(word)
    const textContainsSql = sql`strpos(${text}, ${word}) > 0`
    return sound ? sql`(${textContainsSql} or strpos(party.sounds, ${sound}) > 0)` : textContainsSql
  }
  const words = splitSearch(q).slice(0, maxSearchWords)
  return words.length ? joinSql(words.map(containsWordSql), ' and ') : sql`true`
}

function readParty(tx: Transaction, filter: Sql): Promise<Party> {
  return tx.read<Party>(sql`select ${partyColumns} from party where ${filter}`)
}

export async function addParty(tx: Transaction, asker: Asker, party: RequestTo<'POST /parties'>) {
  await refuseTakenPhoneNumber(tx, asker.shop, party.phone)
  const { id } = await tx.one<{ id: string }>(sql`
    insert into party
      (shop_id, name, name_ur, phone, whatsapp, cnic, city, address, notes, kinds, wholesale, last_dealt_at)
    values (${asker.shop}, ${party.name}, ${party.name_ur}, ${party.phone}, ${party.whatsapp}, ${party.cnic}, ${party.city},
      ${party.address}, ${party.notes}, ${party.kinds}, ${party.wholesale}, ${asker.at})
    returning id`)
  await logActivity(tx, asker, { action: 'create', entity: 'party', ref: party.name })
  return readParty(tx, sql`shop_id = ${asker.shop} and id = ${id}`)
}

export async function changeParty(
  tx: Transaction,
  asker: Asker,
  { id, ...changes }: RequestTo<'PATCH /parties/:id'>,
) {
  const party = await readKhata(tx, asker.shop, id)
  const isThisPartySql = sql`shop_id = ${asker.shop} and id = ${id}`
  const previousParty = await readParty(tx, isThisPartySql)
  // Don't convert an unchanged phone number that is stored in an old format. Another khata may already have the number in the new
  // format, and the change would be refused.
  if (party.phone && changes.phone === phoneForApi(party.phone)) changes.phone = party.phone
  if (changes.phone !== party.phone) await refuseTakenPhoneNumber(tx, asker.shop, changes.phone)
  const name = changes.name ?? party.name
  // Clear the Urdu name: it translated the old name.
  if (name !== party.name) changes.name_ur ??= null
  if (Object.keys(changes).length)
    await tx.run(sql`update party set ${setClause(changes)} where ${isThisPartySql}`)
  const changedParty = await readParty(tx, isThisPartySql)
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'party',
    ref: name,
    // If the party owes money, put a new phone number on the owner's security list: reminders may no longer reach the debtor.
    security: party.balance_paisa > 0 &&
      party.phone !== null &&
      party.phone !== changedParty.phone && {
        kind: 'reversal',
        before: party.phone,
        after: changedParty.phone,
        amount_paisa: party.balance_paisa,
        link: { type: 'party', id },
      },
  })
  for (const field of ['phone', 'whatsapp'] as const)
    await redirectUnsentMessages(tx, asker.shop, sql`party_id = ${id}`, {
      from: previousParty[field],
      to: changedParty[field] ?? changedParty.phone,
    })
  return changedParty
}

async function refuseTakenPhoneNumber(tx: Transaction, shop: string, phone: string | null | undefined) {
  if (!phone) return
  const otherParty = await tx.find<{ name: string }>(
    sql`select name from party where shop_id = ${shop} and phone = ${phone} and ${isPartyListedSql}`,
  )
  if (otherParty) throw new Refusal('party_phone_exists', { name: otherParty.name })
}

/** Deletes a party that no record refers to. Any other party is only marked as deleted. */
export async function deleteParty(tx: Transaction, asker: Asker, { id }: RequestTo<'DELETE /parties/:id'>) {
  const party = await readKhata(tx, asker.shop, id)
  if (party.balance_paisa !== 0) throw new Refusal('party_balance_open', { name: party.name })
  // Refuse to delete a party that has a phone of the shop: a phone on amanat or at a lab isn't in the khata's balance.
  const phoneWithParty = await tx.find(sql`
    select id from loan where shop_id = ${asker.shop} and party_id = ${id} and status = 'out'
    union all
    select id from lab_trip where shop_id = ${asker.shop} and lab_party_id = ${id} and status = 'at_lab'
    limit 1`)
  if (phoneWithParty) throw new Refusal('party_holds_phone', { name: party.name })
  const isDeleted = await deleteIfUnused(
    tx,
    sql`delete from party where shop_id = ${asker.shop} and id = ${id}`,
  )
  if (!isDeleted)
    await tx.run(sql`update party set deleted_at = now() where shop_id = ${asker.shop} and id = ${id}`)
  await logActivity(tx, asker, { action: 'delete', entity: 'party', ref: party.name })
}
