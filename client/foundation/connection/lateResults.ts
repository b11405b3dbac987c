import { create } from 'zustand'
import type { TextKey } from '../../texts/index.ts'
import { currentTranslator } from '../text/translator.ts'
import type { ApiError } from './requests.ts'
import { useSession } from './session.ts'
import { removeUnconfirmed } from './unconfirmed.ts'

/** The fields of a write's answer that identify the saved record. */
export interface SavedRecord {
  id?: string | undefined
  no?: string | null | undefined
}

/** The result of an entry whose form was closed before the answer came. */
export interface LateResult {
  key: string
  /** What was saved, for the notice. `undefined`: a change of an existing record. */
  label: string | undefined
  shopId: string | null
  path: string
  saved?: SavedRecord
  error?: ApiError
}

export const useLateResults = create<{ news: LateResult[] }>()(() => ({ news: [] }))

const currentUserId = () => useSession.getState().me?.user.id

/** Adds a result, unless another user has signed in since: he may not see the names and amounts in it. */
export const addLateResult = (result: LateResult, userId = currentUserId()) =>
  userId === currentUserId() &&
  useLateResults.setState(({ news }) => ({ news: [...news.filter(({ key }) => key !== result.key), result] }))
/** Removes all results after the user has read them. */
export function clearLateResults() {
  clearSavedResults()
  // Don't call `removeUnconfirmed` here: an entry without an answer may have been saved, and the user must be warned if he types
  // it again.
  if (useLateResults.getState().news.length) useLateResults.setState({ news: [] })
}

/**
 * Removes the successful results when the user continues with the next entry. Failures stay, because he may not have seen them.
 */
export function clearSavedResults() {
  const { news } = useLateResults.getState()
  const saved = news.filter(({ saved }) => saved)
  if (!saved.length) return
  removeUnconfirmed(...saved.map(({ key }) => key))
  useLateResults.setState({ news: news.filter(({ saved }) => !saved) })
}

useSession.subscribe(({ me }, previousSession) => {
  if (previousSession.me && me?.user.id !== previousSession.me.user.id) clearLateResults()
})

/** The names of new records, for the notice that they were saved. The keys are the paths of the requests without ids. */
const newRecordNames: Record<string, TextKey> = {
  accessories: 'acc.new',
  'accessories/with-variants': 'acc.new',
  'accessories/adjust': 'acc.adjust',
  'accessories/bulk-price': 'acc.bulkPrice',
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

export function newEntryLabel(method: string, path: string): string | undefined {
  const parts = splitPath(path)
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
