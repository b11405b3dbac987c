import { create } from 'zustand'
import type { TextKey } from '../../texts/index.ts'
import { currentTranslator } from '../text/translator.ts'
import type { ApiError } from './requests.ts'
import { useSession } from './session.ts'
import { removeUnconfirmed } from './unconfirmed.ts'

/** What is known of a saved record by the answer to its write. */
export interface SavedRecord {
  id?: string | undefined
  no?: string | null | undefined
}

/** What became of an entry whose form was closed before the answer came. */
export interface LateResult {
  key: string
  /** As the waiting list names it. */
  label: string | undefined
  shopId: string | null
  /** Where it was sent. */
  path: string
  saved?: SavedRecord
  error?: ApiError
}

export const useLateResults = create<{ news: LateResult[] }>()(() => ({ news: [] }))

const userNow = () => useSession.getState().me?.user.id

/** `user` has made it: it names people and amounts, and the next one at this till has no part in it. */
export const addLateResult = (one: LateResult, user = userNow()) =>
  user === userNow() &&
  useLateResults.setState(({ news }) => ({ news: [...news.filter(({ key }) => key !== one.key), one] }))
/** They were read: the same entered again is another entry. */
export function clearLateResults() {
  clearSavedResults()
  // What had no answer is still the same entry when it is entered again.
  if (useLateResults.getState().news.length) useLateResults.setState({ news: [] })
}

/** Who goes on to his next entry has read what was saved. That something was not, he may not have seen. */
export function clearSavedResults() {
  const { news } = useLateResults.getState()
  const saved = news.filter(({ saved }) => saved)
  if (!saved.length) return
  removeUnconfirmed(...saved.map(({ key }) => key))
  useLateResults.setState({ news: news.filter(({ saved }) => !saved) })
}

useSession.subscribe(({ me }, before) => {
  if (before.me && me?.user.id !== before.me.user.id) clearLateResults()
})

/**
 * Of what adds to books or stock, by the address that it is sent to without its id: entered twice it counts twice. What has no name
 * here stands on its own page.
 */
const names: Record<string, TextKey> = {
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
const partsOf = (path: string) => path.replace(/^\/api\/v1\//, '').split('/')

export function newEntryLabel(method: string, path: string): string | undefined {
  const parts = partsOf(path)
  const words = parts.filter((_, at) => at === 0 || at !== parts.length - 2)
  const key = method === 'POST' && names[words.join('/')]
  return key ? currentTranslator()(key) : undefined
}

const withOwnPages = ['sales', 'purchases', 'repairs', 'transfers', 'installments', 'accessories', 'parties']
/** The page of a saved record, by the address that it was sent to. Some stand only in their list. */
export function recordPagePath(path: string, { id }: SavedRecord): string | undefined {
  const [subject = '', own, action] = partsOf(path)
  // An old balance: it stands on his khata.
  if (own === 'parties') return `/parties/${action}`
  const record = id ?? (action && own)
  if (withOwnPages.includes(subject)) return record ? `/${subject}/${record}` : `/${subject}`
  return {
    payments: '/payments',
    expenses: '/expenses',
    returns: '/returns',
    exchanges: '/invoices',
    ledger: '/more/cash',
    loans: '/loans',
  }[subject]
}
