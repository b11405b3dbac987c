import { type Paisa, toPaisa, toRupees } from '../../../contract/money.ts'
import { OpeningBalanceRequest, type Party, type PartyKind, PartyRequest } from '../../../contract/parties.ts'
import { normalizeText } from '../../../contract/search.ts'
import { listViaJson, sql } from '../../core/database/database.ts'
import type { RequestTo } from '../../core/http/requests.ts'
import { mapInTimeSlices } from '../../core/time-slices.ts'
import { addOpeningBalance } from '../../money/opening-balances.ts'
import { addParty, isPartyListedSql } from '../../parties/parties.ts'
import { type Chunk, singleRowStep } from '../chunks.ts'
import {
  bilingual,
  notesColumn,
  optionalColumn,
  optionalHelp,
  requiredColumn,
  sampleRowText,
  toChoices,
} from '../columns.ts'
import type { Row } from '../row.ts'
import type { SheetDefinition } from '../sheet.ts'
import { type SheetPerson, skipRepeatedPeople } from './repeated-people.ts'

const kindNames = {
  customer: bilingual('Customer', 'گاہک'),
  supplier: bilingual('Supplier', 'سپلائر'),
  shop: bilingual('Shopkeeper', 'دکاندار'),
  technician: bilingual('Technician', 'ٹیکنیشن'),
} satisfies Record<PartyKind, unknown>

const directionNames = {
  receivable: bilingual('Owes me', 'مجھے لینے ہیں'),
  payable: bilingual('I owe', 'مجھے دینے ہیں'),
}

const yesOrNo = { yes: bilingual('Yes', 'ہاں'), no: bilingual('No', 'نہیں') }

export const people: SheetDefinition = {
  title: bilingual('People', 'لوگ'),
  columns: [
    requiredColumn(
      'name',
      'text',
      bilingual('Name', 'نام'),
      bilingual('As it stands in your khata.', 'جیسے آپ کے کھاتے میں لکھا ہے۔'),
    ),
    optionalColumn(
      'phone',
      'code',
      bilingual('Phone', 'موبائل نمبر'),
      bilingual(
        '03001234567. No two people have the same number.',
        'جیسے 03001234567۔ دو لوگوں کا ایک نمبر نہیں ہو سکتا۔',
      ),
    ),
    requiredColumn(
      'type',
      'text',
      bilingual('Type', 'قسم'),
      bilingual(
        'Choose from the list. Of several, write them with a comma: Customer, Supplier.',
        'فہرست میں سے چنیں۔ ایک سے زیادہ ہوں تو کوما لگا کر لکھیں: گاہک، سپلائر۔',
      ),
    ),
    optionalColumn(
      'opening',
      'number',
      bilingual('Opening balance', 'شروع کا بیلنس'),
      bilingual(
        'What is open on the paper khata, in rupees, without a minus. No cash moves.',
        'کاغذی کھاتے میں جو باقی ہے، روپوں میں، بغیر مائنس کے۔ نقدی پر اثر نہیں پڑتا۔',
      ),
    ),
    optionalColumn(
      'direction',
      'text',
      bilingual('Who owes', 'کس نے دینے ہیں'),
      bilingual(
        'Needed with an opening balance. Choose from the list.',
        'شروع کا بیلنس ہو تو ضروری ہے۔ فہرست میں سے چنیں۔',
      ),
    ),
    optionalColumn('name_ur', 'text', bilingual('Name in Urdu', 'اردو میں نام'), optionalHelp),
    optionalColumn('cnic', 'code', bilingual('CNIC', 'شناختی کارڈ'), optionalHelp),
    optionalColumn('city', 'text', bilingual('City', 'شہر'), optionalHelp),
    optionalColumn('address', 'text', bilingual('Address', 'پتہ'), optionalHelp),
    optionalColumn(
      'wholesale',
      'text',
      bilingual('Wholesale', 'ہول سیل'),
      bilingual('Yes: gets the wholesale price of items.', 'ہاں: اسے آئٹم ہول سیل قیمت پر ملتے ہیں۔'),
    ),
    notesColumn,
  ],
  samples: [
    [
      'Asif Ali',
      '03000000001',
      kindNames.customer,
      12_000,
      directionNames.receivable,
      'آصف علی',
      null,
      'Lahore',
      null,
      null,
      sampleRowText,
    ],
    [
      'Madina Traders',
      '03000000002',
      kindNames.supplier,
      85_000,
      directionNames.payable,
      null,
      null,
      'Karachi',
      null,
      yesOrNo.yes,
      sampleRowText,
    ],
    ['Usman', '03000000003', kindNames.technician, null, null, null, null, null, null, null, sampleRowText],
  ],
  listChoices: async () => ({
    type: toChoices(kindNames),
    direction: toChoices(directionNames),
    wholesale: toChoices(yesOrNo),
  }),

  async planSteps(context, rows) {
    const { database, asker } = context
    const existingParties = await database.transaction((tx) =>
      tx.list<{ name: string }>(sql`
        select lower(name) as name from party where shop_id = ${asker.shop} and deleted_at is null`),
    )
    const existingNames = new Set(existingParties.map(({ name }) => name))
    const lines = await mapInTimeSlices(rows, readPersonLine)
    await skipRepeatedPeople(context, lines)
    return lines.map((line) => singleRowStep(line.row, (chunk) => importPerson(chunk, line, existingNames)))
  },

  listExportRecords: (tx, shop) =>
    listViaJson(
      tx,
      sql`
    select name, phone, kinds as type, rupees(nullif(abs(balance_paisa), 0)) as opening, name_ur, cnic, city, address, notes,
      case when wholesale then 'yes' end as wholesale,
      case when balance_paisa > 0 then 'receivable' when balance_paisa < 0 then 'payable' end as direction
    from party where shop_id = ${shop} and ${isPartyListedSql} order by lower(name), id`,
    ),
}

function readPersonLine(row: Row) {
  const party = {
    name: row.readText('name', 120),
    phone: row.readPhone('phone'),
    kinds: row.readChoices('type'),
    wholesale: row.readChoice('wholesale') === 'yes',
    name_ur: row.readText('name_ur', 120),
    cnic: row.readCnic('cnic'),
    city: row.readText('city', 80),
    address: row.readText('address', 300),
    notes: row.readText('notes'),
  }
  const amount = toPaisa(row.readMoney('opening', 0, minusMessage) ?? 0)
  const direction =
    amount && !row.values.direction ? row.failAsEmpty('direction') : row.readChoice('direction')
  const sheetPerson: SheetPerson = {
    name: party.name ?? '',
    phone: party.phone,
    opening_paisa: direction === 'receivable' ? amount : -amount,
  }
  return { row, party, sheet_values: sheetPerson }
}

async function importPerson(
  chunk: Chunk,
  { row, party, sheet_values: sheetPerson }: ReturnType<typeof readPersonLine>,
  existingNames: Set<string>,
) {
  const { tx, asker, createdCounts, createdRecords } = chunk
  const request = PartyRequest.parse(party)
  if (request.phone) await recreatePersonForCheck(chunk, request.phone)
  const { id, name, phone } = await addParty(tx, asker, request)
  createdCounts.parties++
  createdRecords.add({ kind: 'party', id, sheet_values: sheetPerson })
  if (!phone) reportNamesake(chunk, row, name, existingNames)
  chunk.seenInSheet.set(nameKey(name), name)
  cachePerson(chunk, request)
  if (sheetPerson.opening_paisa) await importOpeningBalance(chunk, id, sheetPerson.opening_paisa)
}

const nameKey = (name: string) => `called ${name.toLowerCase()}`

function reportNamesake({ seenInSheet }: Chunk, row: Row, name: string, existingNames: Set<string>) {
  if (existingNames.has(name.toLowerCase()) || seenInSheet.has(nameKey(name)))
    row.note(
      `There is a ${name} already. This row makes a second khata.`,
      `${name} پہلے سے موجود ہے۔ اس قطار سے دوسرا کھاتہ بنے گا۔`,
    )
}

async function importOpeningBalance(
  { tx, asker, createdCounts, createdRecords }: Chunk,
  partyId: string,
  opening_paisa: Paisa,
) {
  const openingBalance = { party_owes: opening_paisa > 0, amount: toRupees(Math.abs(opening_paisa)) }
  const { group_id } = await addOpeningBalance(tx, asker, {
    ...OpeningBalanceRequest.parse(openingBalance),
    id: partyId,
  })
  createdCounts.opening_balances++
  createdRecords.add({ kind: 'opening_balance', id: group_id })
}

const minusMessage = bilingual(
  'no minus: choose under "Who owes" who has to give.',
  'مائنس نہ لکھیں: "کس نے دینے ہیں" میں چنیں۔',
)

type NewPerson = RequestTo<'POST /parties'>

const personKey = (phone: string) => `person ${phone}`

function cachePerson({ seenInSheet, chunkCache }: Chunk, person: NewPerson) {
  if (!person.phone) return
  seenInSheet.set(personKey(person.phone), person)
  chunkCache.set(personKey(person.phone), person)
}

/** Only for a check, which rolls back each chunk of rows: creates a person again if an earlier chunk had already created him. */
async function recreatePersonForCheck(chunk: Chunk, phone: string) {
  const person = chunk.seenInSheet.get(personKey(phone)) as NewPerson | undefined
  if (!chunk.isCheck || !person || chunk.chunkCache.has(personKey(phone))) return
  await addParty(chunk.tx, chunk.asker, person)
  cachePerson(chunk, person)
}

/**
 * Finds the khata of a supplier or customer by his phone number, or creates it. If the number is new and the name is missing, adds
 * an error to the rows and returns `null`.
 */
export async function findOrAddPerson(
  chunk: Chunk,
  rows: Row[],
  kind: 'supplier' | 'customer',
  { name, phone }: { name: string | null; phone: string },
): Promise<Pick<Party, 'id' | 'name'> | null> {
  const { tx, asker, createdCounts, createdRecords } = chunk
  await recreatePersonForCheck(chunk, phone)
  const existingParty = await tx.find<Pick<Party, 'id' | 'name'>>(
    sql`select id, name from party where shop_id = ${asker.shop} and deleted_at is null and phone = ${phone}`,
  )
  if (existingParty) {
    if (name && normalizeText(name) !== normalizeText(existingParty.name))
      for (const row of rows)
        row.note(
          `${phone} is the number of ${existingParty.name}: it goes on that khata.`,
          `${phone} ${existingParty.name} کا نمبر ہے: اسی کھاتے میں جائے گا۔`,
        )
    return existingParty
  }
  if (!name) {
    for (const row of rows)
      row.fail(
        `${kind}_name`,
        `nobody has the number ${phone} yet. Give the name too.`,
        `نمبر ${phone} ابھی کسی کا نہیں۔ نام بھی لکھیں۔`,
      )
    return null
  }
  const person = PartyRequest.parse({ name, phone, kinds: [kind] })
  const party = await addParty(tx, asker, person)
  cachePerson(chunk, person)
  createdCounts.parties++
  createdRecords.add({ kind: 'party', id: party.id })
  rows[0]!.note(`${name} is new and gets a khata.`, `${name} کا نیا کھاتہ بنے گا۔`)
  return party
}
