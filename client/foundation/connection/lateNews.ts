import { create } from 'zustand'
import type { ApiError } from './requests.ts'
import { useSession } from './session.ts'
import { forgetUnanswered } from './unanswered.ts'

/** What is known of a saved record by the answer to its write. */
export interface SavedRecord {
  id?: string | undefined
  no?: string | null | undefined
}

/** What became of an entry whose form was closed before the answer came. */
export interface LateNews {
  key: string
  /** As the waiting list names it. */
  label: string | undefined
  shopId: string | null
  /** Where it was sent. */
  path: string
  saved?: SavedRecord
  error?: ApiError
}

export const useLateNews = create<{ news: LateNews[] }>()(() => ({ news: [] }))

export const tellLate = (one: LateNews) =>
  useLateNews.setState(({ news }) => ({ news: [...news.filter(({ key }) => key !== one.key), one] }))
/** They were read: the same entered again is another entry. */
export function forgetLateNews() {
  const { news } = useLateNews.getState()
  if (!news.length) return
  forgetUnanswered(...news.map(({ key }) => key))
  useLateNews.setState({ news: [] })
}

// It names people and amounts.
useSession.subscribe(({ me }, before) => {
  if (before.me && me?.user.id !== before.me.user.id) forgetLateNews()
})

/** The page of a saved record, by the address that it was sent to. Some stand only in their list. */
export function pageOf(path: string, { id }: SavedRecord): string | undefined {
  const [, subject = ''] = /^\/api\/v1\/([\w-]+)/.exec(path) ?? []
  if (id && ['sales', 'purchases', 'repairs', 'transfers', 'accessories', 'parties'].includes(subject))
    return `/${subject}/${id}`
  return { payments: '/payments', expenses: '/expenses', returns: '/returns', exchanges: '/invoices' }[
    subject
  ]
}
