import type { QueryClient } from '@tanstack/react-query'
import { isManagerRole } from '../../../contract/users/roles.ts'
import { isRetryable } from './entries.ts'
import { readFromLocalStorage, removeFromLocalStorage, writeToLocalStorage } from './localStorage.ts'
import { type OutboxItem, outboxRestored, queueEntriesOfClosedPages, useOutbox } from './outbox.ts'
import { refetchQueries } from './queryCache.ts'
import { ApiError, sendUntypedRequest } from './requests.ts'
import { useSession } from './session.ts'

let pendingFlush: Promise<void> | undefined

/** Sends the waiting writes of the signed-in user in their order, and then refreshes all cached answers. */
export async function flushOutbox(cache: QueryClient): Promise<void> {
  if (!pendingFlush) await startFlush(cache)
}

/** Sends a write that the user has chosen in the waiting list. If other writes are being sent, waits for them first. */
export async function sendOutboxItem(cache: QueryClient, chosenId: string): Promise<void> {
  useOutbox.getState().setError(chosenId, null)
  while (pendingFlush) await pendingFlush
  await startFlush(cache, chosenId)
}

function startFlush(cache: QueryClient, chosenId?: string) {
  pendingFlush = sendQueuedWrites(cache, chosenId).finally(() => {
    pendingFlush = undefined
  })
  return pendingFlush
}

async function sendQueuedWrites(cache: QueryClient, chosenId?: string) {
  await outboxRestored
  queueEntriesOfClosedPages(30_000)
  const { queue, setSending } = useOutbox.getState()
  const ids = queue.filter((entry) => canSend(entry, chosenId)).map(({ id }) => id)
  if (!ids.length) return
  setSending(true)
  try {
    await runInOneTab(() => sendInOrder(ids, chosenId))
    const { queue: remainingQueue } = useOutbox.getState()
    // Load the lists again if a write has left the outbox, even if it was another tab that has sent it.
    if (ids.some((id) => !remainingQueue.some((entry) => entry.id === id))) void refetchQueries({}, cache)
  } finally {
    setSending(false)
  }
}

/**
 * What the signed-in user may do with a waiting write. Owners and managers may also send the writes of others, in their own name.
 * `worksInShop`: he works in the write's shop.
 */
export function permissionsFor({ shopId, userId }: OutboxItem, me = useSession.getState().me) {
  const worksInShop = me !== null && (shopId === null || me.shops.some(({ id }) => id === shopId))
  const isOwnWrite = me !== null && me.user.id === userId
  const maySend = worksInShop && (isOwnWrite || isManagerRole(me.user.role))
  return { worksInShop, isOwnWrite, maySend, mayDelete: isOwnWrite || maySend }
}

function canSend(entry: OutboxItem, chosenId?: string) {
  const { worksInShop, isOwnWrite, maySend } = permissionsFor(entry)
  return entry.error === null && (entry.id === chosenId ? maySend : worksInShop && isOwnWrite)
}

/** Sends these writes one after the other. Stops at the first one that gets no answer. */
async function sendInOrder(ids: string[], chosenId?: string) {
  const { remove, setError } = useOutbox.getState()
  for (const id of ids) {
    // Read each write again before sending it: the user may have deleted it or signed out since.
    const entry = useOutbox.getState().queue.find((candidate) => candidate.id === id)
    if (!entry || !canSend(entry, chosenId)) continue
    try {
      await sendUntypedRequest(entry.method, entry.path, entry.body, {
        shopId: entry.shopId,
        idempotencyKey: entry.id,
        isTypedAnew: entry.isTypedAnew,
        madeAt: entry.createdAt,
        skipScreenRefresh: true,
      })
      // Without `contentHash`, the user already knows that the entry was queued. If he types it again, he means a second one.
      remove(id, entry.contentHash === undefined)
    } catch (error) {
      if (isRetryable(error)) break
      if (error instanceof ApiError)
        setError(id, error.messageEn, { errorUr: error.messageUr, refusal: error.code })
      else setError(id, String(error))
    }
  }
}

/** Runs the work when no other tab is doing the same. */
async function runInOneTab(work: () => Promise<void>) {
  const lockName = 'veltora.sending'
  if (navigator.locks) return navigator.locks.request(lockName, work)

  // On http pages there are no locks, so store in local storage until when this tab is sending. If two tabs send anyway, the
  // idempotency keys prevent duplicates.
  const lockMs = 15_000
  const isLocked = () => {
    const remainingMs = Number(readFromLocalStorage(lockName)) - Date.now()
    // A lock that would last longer is from before the device's clock was set back. No tab removes it.
    return remainingMs > 0 && remainingMs <= lockMs
  }
  while (isLocked()) await new Promise((resolve) => setTimeout(resolve, 500))
  const renewLock = () => writeToLocalStorage(lockName, Date.now() + lockMs)
  renewLock()
  const renewalTimer = setInterval(renewLock, 5_000)
  try {
    await work()
  } finally {
    clearInterval(renewalTimer)
    removeFromLocalStorage(lockName)
  }
}
