import { BulkKind } from '../../../contract/bulk.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Sheet } from '../sheet.ts'
import { expenses } from './expenses.ts'
import { items } from './items.ts'
import { people } from './people.ts'
import { sales } from './sales.ts'
import { stock } from './stock.ts'

const sheets: Record<BulkKind, Sheet> = { stock, people, items, sales, expenses }

export function sheetOfKind(kind: string): Sheet {
  const { data } = BulkKind.safeParse(kind)
  if (!data) throw new Refusal('not_found')
  return sheets[data]
}
