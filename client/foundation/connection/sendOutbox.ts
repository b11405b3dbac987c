import type { QueryClient } from '@tanstack/react-query'
import { keepRecord, readRecord, removeRecord } from './device.ts'
import { type OutboxItem, useOutbox } from './outbox.ts'
import { ApiError, patience, sendRequest } from './requests.ts'
import { useSession } from './session.ts'

/** Sends what waits, in its order. Afterwards every answer in the cache is read again. */
export async function flushOutbox(cache: QueryClient): Promise<void> {
  const { sending, queue, setSending } = useOutbox.getState()
  const ids = queue.filter(canGo).map(({ id }) => id)
  if (sending || !ids.length) return
  setSending(true)
  try {
    await asOnlyTab(() => sendAll(ids))
    const { queue: left } = useOutbox.getState()
    // Also what another tab has sent: the lists in this one don't know it yet.
    if (ids.some((id) => !left.some((item) => item.id === id))) void cache.invalidateQueries()
  } finally {
    setSending(false)
  }
}

export async function retryOutboxItem(id: string, cache: QueryClient): Promise<void> {
  useOutbox.getState().setError(id, null)
  await flushOutbox(cache)
}

/** Whether the signed-in user may work in the item's shop. If not, it waits for somebody who may. */
export function isOurs({ shopId }: OutboxItem): boolean {
  const { me } = useSession.getState()
  return me !== null && (shopId === null || me.shops.some(({ id }) => id === shopId))
}
const canGo = (item: OutboxItem) => item.error === null && isOurs(item)

async function sendAll(ids: string[]) {
  const { remove, setError } = useOutbox.getState()
  for (const id of ids) {
    // Read anew each time: the user may have deleted it, or signed out, while the ones before it went.
    const item = useOutbox.getState().queue.find((waiting) => waiting.id === id)
    if (!item || !canGo(item)) continue
    try {
      await sendRequest(item.method, item.path, item.body, {
        shopId: item.shopId,
        idempotencyKey: item.id,
        madeAt: item.createdAt,
        patience,
      })
      remove(id)
    } catch (error) {
      if (isUndecided(error)) break
      setError(id, error instanceof ApiError ? error.messageEn : String(error))
    }
  }
}

/** The server has not judged the write itself: no answer, an ended sign-in, too many at once, a server in trouble. */
const isUndecided = (error: unknown) =>
  error instanceof ApiError &&
  ([0, 401, 408, 429].includes(error.status) || error.status >= 500 || error.code === 'in_progress')

/** Runs the work once no other open tab is at it. */
async function asOnlyTab(work: () => Promise<void>) {
  const name = 'veltora.sending'
  if (navigator.locks) return navigator.locks.request(name, work)

  // Pages that come without HTTPS have no locks. A mark with a time does nearly as well: should two tabs send after
  // all, the keys keep every write single.
  while (Number(readRecord(name)) > Date.now()) await new Promise((later) => setTimeout(later, 500))
  const mark = () => keepRecord(name, Date.now() + 15_000)
  mark()
  const renewal = setInterval(mark, 5_000)
  try {
    await work()
  } finally {
    clearInterval(renewal)
    removeRecord(name)
  }
}
