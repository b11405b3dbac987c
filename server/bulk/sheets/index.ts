import { BulkKind } from '../../../contract/bulk.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { SheetDefinition } from '../sheet.ts'
import { expenses } from './expenses.ts'
import { items } from './items.ts'
import { people } from './people.ts'
import { sales } from './sales.ts'
import { stock } from './stock.ts'

const sheetDefinitions: Record<BulkKind, SheetDefinition> = { stock, people, items, sales, expenses }

export function findSheetDefinition(kind: string): SheetDefinition {
  const { data } = BulkKind.safeParse(kind)
  if (!data) throw new Refusal('not_found')
  return sheetDefinitions[data]
}
