import { type UseMutationResult, useMutation } from '@tanstack/react-query'
import type { AnswerAt, BodyAt, KnownPath, Method } from '../../../contract/paths.ts'
import { type Entry, hashIfChange, sendEntry, useEntries, useIsMounted } from './entries.ts'
import { waitForDisk } from './indexedDb.ts'
import { isOnline } from './online.ts'
import { type NewOutboxItem, type OutboxKind, useOutbox } from './outbox.ts'
import { waitForRefresh } from './queries.ts'
import { ApiError } from './requests.ts'
import { useSession } from './session.ts'

interface Options {
  /** Pass the entry if the form has a draft or saves to several URLs. Otherwise the mutation creates one. */
  entry?: Entry | undefined
  /** The form shows a receipt after saving, so it doesn't wait until the lists are refreshed. */
  hasReceipt?: true
  /** In milliseconds, for a route that takes longer than the usual timeout. */
  timeout?: number
}

/** Builds the request's body from the variables of the mutation. Without this function, the variables are the body. */
interface BodyOption<Variables, Body> {
  body: (variables: Variables) => Body
}

/** Lets a new sale, purchase, payment or expense wait in the outbox if the server can't be reached or the sign-in has expired. */
interface QueueOptions<Variables> {
  kind: OutboxKind
  /** The write's name in the waiting list. */
  label: (variables: Variables) => string
  /** What the form contains, if it can be opened again from the waiting list. */
  form?: unknown
}

type WriteMethod = Exclude<Method, 'GET'>

/**
 * Saves something from a screen. The mutation finishes when the shop's cached answers were read again, so that the next screen
 * already shows the new entry.
 *
 * If the variables aren't the request's body, give their type in the path function: `({ id }: Party) => …`.
 */
export function useShopMutation<M extends WriteMethod, Path extends string, Variables = void>(
  method: M,
  path: (variables: Variables) => KnownPath<M, Path>,
  options: Options & BodyOption<Variables, BodyAt<M, NoInfer<Path>>>,
): UseMutationResult<AnswerAt<M, Path>, Error, Variables>
export function useShopMutation<M extends 'POST', Path extends string>(
  method: M,
  path: () => KnownPath<'POST', Path>,
  options: Options & { queue: QueueOptions<BodyAt<'POST', NoInfer<Path>>> },
): UseMutationResult<AnswerAt<'POST', Path> | QueuedWrite, Error, BodyAt<'POST', Path>>
export function useShopMutation<M extends WriteMethod, Path extends string>(
  method: M,
  path: () => KnownPath<M, Path>,
  options?: Options,
): UseMutationResult<AnswerAt<M, Path>, Error, BodyAt<M, Path>>
export function useShopMutation<Variables, Answer>(
  method: WriteMethod,
  buildPath: (variables: Variables) => string,
  options: Options & Partial<BodyOption<Variables, unknown>> & { queue?: QueueOptions<Variables> } = {},
): UseMutationResult<Answer | QueuedWrite, Error, Variables> {
  const { queue } = options
  const afterSave = options.hasReceipt ? undefined : waitForRefresh
  const getEntry = useEntries()
  const mountedRef = useIsMounted()

  return useMutation({
    mutationFn(variables) {
      const { activeShopId: shopId, me } = useSession.getState()
      const path = buildPath(variables)
      const body = options.body ? options.body(variables) : variables
      // What may wait in the outbox gets only a short try while the connection is known to be lost.
      const timeout = queue && !isOnline() ? 4_000 : options.timeout
      const write = { method, path, body, shopId, timeout }
      const entry = options.entry ?? getEntry(path, hashIfChange(write))
      if (!queue) return sendEntry<Answer | QueuedWrite>(entry, write, { mountedRef, afterSave })

      const label = queue.label(variables)
      async function queueIfPossible(error: unknown, idempotencyKey: string) {
        if (!canWaitInOutbox(error, body)) throw error
        return addToOutbox({
          id: idempotencyKey,
          kind: queue!.kind,
          path,
          body,
          shopId,
          userId: me?.user.id ?? null,
          userName: me?.user.name,
          label,
          form: queue!.form,
          isTypedAnew: entry.isTypedAnew,
        })
      }
      return sendEntry<Answer | QueuedWrite>(entry, write, {
        mountedRef,
        afterSave,
        label,
        fallback: queueIfPossible,
      })
    },
  })
}

/** The result of a write that waits in the outbox. */
interface QueuedWrite {
  queued: true
  id: string
}
export const isQueued = (result: unknown): result is QueuedWrite =>
  typeof result === 'object' && result !== null && 'queued' in result && result.queued === true

/**
 * Whether a failed write may wait in the outbox: the server could not be reached, or the sign-in had expired. A sale with the
 * owner's PIN stays in its form instead, because the PIN must not be stored on the device.
 */
const canWaitInOutbox = (error: unknown, body: unknown) =>
  error instanceof ApiError &&
  ['offline', 'signed_out'].includes(error.code) &&
  !(body as { approval_pin?: string } | undefined)?.approval_pin

async function addToOutbox(item: NewOutboxItem): Promise<QueuedWrite> {
  if (useOutbox.getState().enqueue(item)) {
    await waitForDisk()
    return { queued: true, id: item.id }
  }
  throw new ApiError(
    0,
    'no_room',
    'Not saved: there is no internet, and this device has no room left to keep it. Try again when the internet is back.',
    'محفوظ نہیں ہوا: انٹرنیٹ نہیں ہے اور اس موبائل میں جگہ بھی نہیں بچی۔ انٹرنیٹ آنے پر دوبارہ کوشش کریں۔',
  )
}
