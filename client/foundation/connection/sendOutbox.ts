import type { QueryClient } from '@tanstack/react-query'
import { manages } from '../../../contract/users/roles.ts'
import { isRetryable } from './entries.ts'
import { addLateResult, type SavedRecord } from './lateResults.ts'
import { readRecord, removeRecord, writeRecord } from './localStorage.ts'
import { type OutboxItem, outboxRestored, useOutbox } from './outbox.ts'
import { refetchQueries } from './queryCache.ts'
import { ApiError, sendRequest } from './requests.ts'
import { useSession } from './session.ts'

/** A write that the user sends with its button in the waiting list, for example after the server had refused it. */
interface Chosen {
  id: string
  pin?: string | undefined
}

let flushing: Promise<void> | undefined

/** Sends the waiting writes of the signed-in user in their order, and then refreshes all cached answers. */
export async function flushOutbox(cache: QueryClient): Promise<void> {
  if (!flushing) await flush(cache)
}

/** Sends a write that the user has chosen in the waiting list. If other writes are being sent, waits for them first. */
export async function sendOutboxItem(cache: QueryClient, chosen: Chosen): Promise<void> {
  while (flushing) await flushing
  useOutbox.getState().setError(chosen.id, null)
  await flush(cache, chosen)
}

function flush(cache: QueryClient, chosen?: Chosen) {
  flushing = sendWaiting(cache, chosen).finally(() => {
    flushing = undefined
  })
  return flushing
}

async function sendWaiting(cache: QueryClient, chosen?: Chosen) {
  await outboxRestored
  const { queue, setSending } = useOutbox.getState()
  const ids = queue.filter((item) => canGo(item, chosen)).map(({ id }) => id)
  if (!ids.length) return
  setSending(true)
  try {
    await asOnlyTab(() => sendAll(ids, chosen))
    const { queue: left } = useOutbox.getState()
    // Load the lists again if a write has left the outbox, even if it was another tab that has sent it.
    if (ids.some((id) => !left.some((item) => item.id === id))) void refetchQueries({}, cache)
  } finally {
    setSending(false)
  }
}

/**
 * What the signed-in user may do with a waiting write. Owners and managers may also send the writes of others, but a manager
 * can't send an owner's. `inShop`: he works in the write's shop.
 */
export function permissionsFor({ shopId, userId, byOwner }: OutboxItem, me = useSession.getState().me) {
  const inShop = me !== null && (shopId === null || me.shops.some(({ id }) => id === shopId))
  const isOwn = me !== null && me.user.id === userId
  const mayManage = manages(me?.user.role)
  const maySend = inShop && (isOwn || (byOwner ? me.user.role === 'owner' : mayManage))
  return { inShop, isOwn, maySend, mayDelete: isOwn || (inShop && mayManage) }
}

function canGo(item: OutboxItem, chosen?: Chosen) {
  const { inShop, isOwn, maySend } = permissionsFor(item)
  return item.error === null && (item.id === chosen?.id ? maySend : inShop && isOwn)
}

async function sendAll(ids: string[], chosen?: Chosen) {
  const { remove, setError } = useOutbox.getState()
  for (const id of ids) {
    // Read each write again before sending it: the user may have deleted it or signed out since.
    const item = useOutbox.getState().queue.find((waiting) => waiting.id === id)
    if (!item || !canGo(item, chosen)) continue
    const pin = id === chosen?.id && chosen.pin
    const sender = useSession.getState().me?.user.id
    try {
      const saved = await sendRequest<SavedRecord>(
        item.method,
        item.path,
        pin ? { ...(item.body as object), approval_pin: pin } : item.body,
        {
          shopId: item.shopId,
          idempotencyKey: item.id,
          isTypedAnew: item.isTypedAnew,
          madeAt: item.createdAt,
          madeBy: item.userId ?? undefined,
          skipRefresh: true,
        },
      )
      remove(id)
      addLateResult({ key: id, label: item.label, path: item.path, shopId: item.shopId, saved }, sender)
    } catch (error) {
      if (isRetryable(error)) break
      if (error instanceof ApiError)
        setError(id, error.messageEn, { errorUr: error.messageUr, refusal: error.code })
      else setError(id, String(error))
    }
  }
}

/** Runs the work when no other tab is doing the same. */
async function asOnlyTab(work: () => Promise<void>) {
  const name = 'veltora.sending'
  if (navigator.locks) return navigator.locks.request(name, work)

  // On http pages there are no locks, so use a timestamp in local storage. If two tabs send anyway, the idempotency keys prevent
  // duplicates.
  while (Number(readRecord(name)) > Date.now()) await new Promise((later) => setTimeout(later, 500))
  const mark = () => writeRecord(name, Date.now() + 15_000)
  mark()
  const renewal = setInterval(mark, 5_000)
  try {
    await work()
  } finally {
    clearInterval(renewal)
    removeRecord(name)
  }
}
