import type { Paisa } from '../../../contract/money.ts'
import { normalizeText } from '../../../contract/search.ts'
import { sql } from '../../core/database/database.ts'
import type { Row } from '../row.ts'
import type { ImportContext } from '../sheet.ts'

/** A person as a sheet describes him. */
export interface SheetPerson {
  name: string
  phone: string | null
  /** Positive: he owes the shop. */
  opening_paisa: Paisa
}

interface Line {
  row: Row
  sheet_values: SheetPerson
}

interface ImportedPerson extends SheetPerson {
  import_id: string
  /** The phone number that the person has now. */
  latest_phone: string | null
}

/**
 * Skips people who were already imported: a register is often corrected and uploaded again. Each imported person matches only one
 * row, so three people called Ali stay three.
 */
export async function skipRepeatedPeople(
  { database, asker, continuedImportId, formatMoney }: ImportContext,
  lines: Line[],
) {
  const importedPeople = await database.transaction((tx) =>
    tx.list<ImportedPerson>(sql`
      select import_id, party.phone as latest_phone, sheet_values.*
      from bulk_import_record record
      join party on party.shop_id = record.shop_id and party.id = record_id and deleted_at is null
      cross join jsonb_to_record(record.sheet_values) as sheet_values (name text, phone text, opening_paisa bigint)
      where record.shop_id = ${asker.shop} and record.sheet_values is not null and import_id is distinct from ${continuedImportId}::uuid
      order by position`),
  )
  const importedByName = new Map<string, ImportedPerson[]>()
  for (const importedPerson of importedPeople)
    if (!importedByName.get(normalizeText(importedPerson.name))?.push(importedPerson))
      importedByName.set(normalizeText(importedPerson.name), [importedPerson])
  const repeatedImportIds = new Set<string>()
  let remainingLines = lines.filter(({ row }) => row.isValid)

  function matchLines(
    isSamePerson: (person: SheetPerson, importedPerson: ImportedPerson) => boolean,
    handleMatch: (line: Line, importedPerson: ImportedPerson) => void,
  ) {
    remainingLines = remainingLines.filter((line) => {
      const candidates = importedByName.get(normalizeText(line.sheet_values.name)) ?? []
      const index = candidates.findIndex((importedPerson) => isSamePerson(line.sheet_values, importedPerson))
      if (index < 0) return true
      handleMatch(line, candidates.splice(index, 1)[0]!)
      return false
    })
  }

  const hasSameBalance = (person: SheetPerson, importedPerson: ImportedPerson) =>
    person.opening_paisa === importedPerson.opening_paisa
  const hasSamePhoneNumber = ({ phone }: SheetPerson, importedPerson: ImportedPerson) =>
    phone === importedPerson.phone
  // Match equal phone numbers first: a row without a number must not take the place of a row that has one.
  for (const matchesPhoneNumber of [hasSamePhoneNumber, canHaveSamePhoneNumber])
    matchLines(
      (person, importedPerson) =>
        hasSameBalance(person, importedPerson) && matchesPhoneNumber(person, importedPerson),
      ({ row }, { import_id }) => {
        repeatedImportIds.add(import_id)
        row.skip(
          'In already, by an earlier upload. Change him on his khata.',
          'یہ پہلے کی اپ لوڈ سے موجود ہے۔ تبدیلی اس کے کھاتے میں کریں۔',
        )
      },
    )
  // The user has corrected this person's balance in the sheet and uploaded it again. Tell him to correct it on the khata instead.
  matchLines(
    (person, importedPerson) =>
      repeatedImportIds.has(importedPerson.import_id) && canHaveSamePhoneNumber(person, importedPerson),
    ({ row }, { name, opening_paisa }) => {
      const opening = formatMoney(opening_paisa)
      row.fail(
        'opening',
        `${name} is in already, with ${opening}. Correct it on his khata.`,
        `${name} پہلے سے موجود ہے، ${opening} کے ساتھ۔ اسے اس کے کھاتے میں درست کریں۔`,
      )
    },
  )
  // The same name and balance, but another phone number: only the user knows whether this is the same person.
  matchLines(
    (person, importedPerson) => person.opening_paisa !== 0 && hasSameBalance(person, importedPerson),
    ({ row }, { name, phone, latest_phone }) =>
      row.note(
        `${name} is in already with this balance, under ${latest_phone ?? phone}. This row makes a second khata.`,
        `${name} اسی بیلنس کے ساتھ ${latest_phone ?? phone} پر پہلے سے موجود ہے۔ اس قطار سے دوسرا کھاتہ بنے گا۔`,
      ),
  )
}

/**
 * True unless both people have a phone number, and the numbers differ. `latest_phone`: the imported person's number may have been
 * changed since the import.
 */
const canHaveSamePhoneNumber = ({ phone }: SheetPerson, importedPerson: ImportedPerson) =>
  !phone ||
  (!importedPerson.phone && !importedPerson.latest_phone) ||
  phone === importedPerson.phone ||
  phone === importedPerson.latest_phone
