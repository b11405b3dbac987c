import type { TextKey } from '../../texts/index.ts'
import { currentTranslator } from '../text/translator.ts'

/** The fields of a write's answer that identify the saved record. */
export interface SavedRecord {
  id?: string | undefined
  no?: string | null | undefined
}

/** The names of new records, for the notice that they weren't saved. The keys are the paths of the requests without ids. */
const newRecordNames: Record<string, TextKey> = {
  accessories: 'acc.new',
  'accessories/with-variants': 'acc.new',
  'accessories/adjust': 'acc.adjust',
  'accessories/bulk-price': 'acc.bulkPrice',
  'sales/held': 'hold.title',
  exchanges: 'exchange.title',
  'returns/sale': 'counter.returnJob',
  'returns/purchase': 'pret.button',
  repairs: 'counter.repair',
  'repairs/deliver': 'counter.repair',
  transfers: 'transfer.title',
  'installments/collect': 'inst.title',
  'ledger/accounts': 'cash.new',
  'ledger/transfers': 'cash.transfers',
  'ledger/parties/opening-balance': 'old.title',
  loans: 'loan.title',
}
const splitPath = (path: string) => path.replace(/^\/api\/v1\//, '').split('/')

/**
 * Returns the name of the record that a request creates, such as "New item". Returns undefined for a change of an existing record.
 */
export function newRecordLabel(method: string, path: string): string | undefined {
  const parts = splitPath(path)
  // The id is the last part but one: `repairs/17/deliver` becomes `repairs/deliver`.
  const partsWithoutId = parts.filter((_, index) => index === 0 || index !== parts.length - 2)
  const key = method === 'POST' && newRecordNames[partsWithoutId.join('/')]
  return key ? currentTranslator()(key) : undefined
}

const subjectsWithPages = [
  'sales',
  'purchases',
  'repairs',
  'transfers',
  'installments',
  'accessories',
  'parties',
]
/** Returns the path of a saved record's page, or of its list if it has no page. */
export function recordPagePath(path: string, { id }: SavedRecord): string | undefined {
  const [subject = '', idOrKind, action] = splitPath(path)
  // An old balance has no page of its own, so return the page of its party. Here, `action` is the party's id.
  if (idOrKind === 'parties') return `/parties/${action}`
  // A held sale has no page.
  if (idOrKind === 'held') return undefined
  const recordId = id ?? (action && idOrKind)
  if (subjectsWithPages.includes(subject)) return recordId ? `/${subject}/${recordId}` : `/${subject}`
  return {
    payments: '/payments',
    expenses: '/expenses',
    returns: '/returns',
    exchanges: '/invoices',
    ledger: '/more/cash',
    loans: '/loans',
  }[subject]
}
