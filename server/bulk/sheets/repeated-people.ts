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
  said: SheetPerson
  /** The khata to which the row's phone number is added, if the person was already imported without one. */
  khata?: string | undefined
}

interface Uploaded extends SheetPerson {
  id: string
  import_id: string
  /** The phone number that the person has now. */
  number: string | null
}

/**
 * Skips people who were already imported: a register is often corrected and uploaded again. Each imported person matches only one
 * row, so three people called Ali stay three.
 */
export async function skipRepeatedPeople(
  { database, asker, continues, money }: ImportContext,
  lines: Line[],
) {
  const uploaded = await database.transaction((tx) =>
    tx.list<Uploaded>(sql`
      select party.id, import_id, party.phone as number, said.*
      from bulk_import_record record
      join party on party.shop_id = record.shop_id and party.id = record_id and hidden_at is null
      cross join jsonb_to_record(record.said) as said (name text, phone text, opening_paisa bigint)
      where record.shop_id = ${asker.shop} and record.said is not null and import_id is distinct from ${continues}::uuid
      order by position`),
  )
  const namesakes = new Map<string, Uploaded[]>()
  for (const him of uploaded)
    if (!namesakes.get(normalizeText(him.name))?.push(him)) namesakes.set(normalizeText(him.name), [him])
  const repeated = new Set<string>()
  let rest = lines.filter(({ row }) => row.isSound)

  function match(
    isHim: (said: SheetPerson, him: Uploaded) => boolean,
    tell: (line: Line, him: Uploaded) => void,
  ) {
    rest = rest.filter((line) => {
      const all = namesakes.get(normalizeText(line.said.name)) ?? []
      const at = all.findIndex((him) => isHim(line.said, him))
      if (at < 0) return true
      tell(line, all.splice(at, 1)[0]!)
      return false
    })
  }

  const owesTheSame = (said: SheetPerson, him: Uploaded) => said.opening_paisa === him.opening_paisa
  const skipPerson = (line: Line, him: Uploaded) => {
    repeated.add(him.import_id)
    if (line.said.phone && !him.number) {
      line.khata = him.id
      line.row.note(
        'In already: only his number is added.',
        'یہ پہلے سے موجود ہے: صرف اس کا نمبر لکھا جائے گا۔',
      )
    } else line.row.skip('In already, by an earlier upload.', 'یہ پہلے کی اپ لوڈ سے موجود ہے۔')
  }
  match((said, him) => owesTheSame(said, him) && said.phone === him.phone, skipPerson)
  match((said, him) => owesTheSame(said, him) && mayHaveNumber(said, him), skipPerson)
  // The user has corrected this person's balance in the sheet and uploaded it again. Tell him to correct it on the khata instead.
  match(
    (said, him) => repeated.has(him.import_id) && mayHaveNumber(said, him),
    ({ row }, { name, opening_paisa }) => {
      const opening = money(opening_paisa)
      row.fail(
        'opening',
        `${name} is in already, with ${opening}. Correct it on his khata.`,
        `${name} پہلے سے موجود ہے، ${opening} کے ساتھ۔ اسے اس کے کھاتے میں درست کریں۔`,
      )
    },
  )
  // The same name and balance, but another phone number: only the user knows whether this is the same person.
  match(
    (said, him) => said.opening_paisa !== 0 && owesTheSame(said, him),
    ({ row }, { name, phone, number }) =>
      row.note(
        `${name} is in already with this balance, under ${number ?? phone}. This row makes a second khata.`,
        `${name} اسی بیلنس کے ساتھ ${number ?? phone} پر پہلے سے موجود ہے۔ اس قطار سے دوسرا کھاتہ بنے گا۔`,
      ),
  )
}

const mayHaveNumber = ({ phone }: SheetPerson, him: Uploaded) =>
  !phone || (!him.phone && !him.number) || phone === him.phone || phone === him.number
