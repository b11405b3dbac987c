import { type UseMutationResult, useMutation } from '@tanstack/react-query'
import { useRef } from 'react'
import type { AnswerAt, BodyAt, KnownPath, Method } from '../../../contract/paths.ts'
import { untilOnDisk } from './disk.ts'
import { newUuid } from './keys.ts'
import { type NewOutboxItem, type OutboxKind, useOutbox } from './outbox.ts'
import { refreshed } from './queries.ts'
import { ApiError, patience, sendRequest } from './requests.ts'
import { useSession } from './session.ts'

interface Options {
  /** For forms that hold one idempotency key over several attempts. */
  key?: () => string
}

/** The request's body, where it isn't the variables themselves. */
interface OwnBody<Variables, Body> {
  body: (variables: Variables) => Body
}

/** Lets a new sale, purchase, payment or expense wait on this device while there is no connection or sign-in. */
interface Queue<Variables> {
  kind: OutboxKind
  /** Names it in the waiting list. */
  label: (variables: Variables) => string
  /** What speaks against letting it wait: the user reads it instead. */
  objection?: () => ApiError | undefined
}

type WriteMethod = Exclude<Method, 'GET'>

/**
 * A screen's write. Afterwards the shop's answers are read again, and only then is it done: the list to which the screen
 * goes on already knows the new entry.
 *
 * What it takes and answers follows from the path. Where the variables are not the body, give their type at the path's
 * function: `({ id }: Party) => …`.
 */
export function useShopMutation<M extends WriteMethod, Path extends string, Variables = void>(
  method: M,
  path: (variables: Variables) => KnownPath<M, Path>,
  options: Options & OwnBody<Variables, BodyAt<M, NoInfer<Path>>>,
): UseMutationResult<AnswerAt<M, Path>, Error, Variables>
export function useShopMutation<M extends 'POST', Path extends string>(
  method: M,
  path: () => KnownPath<'POST', Path>,
  options: Options & { queue: Queue<BodyAt<'POST', NoInfer<Path>>> },
): UseMutationResult<AnswerAt<'POST', Path> | QueuedWrite, Error, BodyAt<'POST', Path>>
export function useShopMutation<M extends WriteMethod, Path extends string>(
  method: M,
  path: () => KnownPath<M, Path>,
  options?: Options,
): UseMutationResult<AnswerAt<M, Path>, Error, BodyAt<M, Path>>
export function useShopMutation<Variables, Answer>(
  method: WriteMethod,
  path: (variables: Variables) => string,
  options: Options & Partial<OwnBody<Variables, unknown>> & { queue?: Queue<Variables> } = {},
): UseMutationResult<Answer | QueuedWrite, Error, Variables> {
  const { queue } = options
  // A write without an answer may have been booked. Pressing Save again with the same content sends the same key.
  const openKeys = useRef(new Map<string, string>())

  return useMutation({
    async mutationFn(variables) {
      const { activeShopId: shopId, me } = useSession.getState()
      const url = path(variables)
      const body = options.body ? options.body(variables) : variables
      const content = JSON.stringify([me?.user.id, shopId, url, body])
      const key = underway.get(content) ?? openKeys.current.get(content) ?? options.key?.() ?? newUuid()
      openKeys.current.set(content, key)
      underway.set(content, key)

      const sending = sendRequest<Answer>(method, url, body, {
        shopId,
        idempotencyKey: key,
        ...(queue && { patience }),
      }).finally(() => underway.delete(content))
      const answer = await sending.catch((error) => {
        if (!queue || !mayWait(error, body)) throw error
        const objection = queue.objection?.()
        if (objection) throw objection
        const label = queue.label(variables)
        return keepForLater({
          id: key,
          kind: queue.kind,
          path: url,
          body,
          shopId,
          userId: me?.user.id ?? null,
          userName: me?.user.name,
          byOwner: me?.user.role === 'owner',
          label,
        })
      })
      openKeys.current.clear()
      return answer
    },
    onSuccess: refreshed,
  })
}

/** What a write answers that waits in the outbox. */
interface QueuedWrite {
  queued: true
  id: string
}
export const isQueued = (result: unknown): result is QueuedWrite =>
  typeof result === 'object' && result !== null && 'queued' in result && result.queued === true

/**
 * The keys of all writes that have no answer yet. On a slow connection the user closes his form, sees nothing booked and
 * fills it in again: that is a second tap, not a second payment. The next user at this till means another one.
 */
const underway = new Map<string, string>()

/**
 * What the server has not judged: there was no connection, or the sign-in was over before the write came in. The owner's PIN
 * must not stay on a phone: a sale that he approves with it waits in its form instead.
 */
const mayWait = (error: unknown, body: unknown) =>
  error instanceof ApiError &&
  ['offline', 'signed_out'].includes(error.code) &&
  !(body as { approval_pin?: string } | undefined)?.approval_pin

async function keepForLater(item: NewOutboxItem): Promise<QueuedWrite> {
  if (useOutbox.getState().enqueue(item)) {
    await untilOnDisk()
    return { queued: true, id: item.id }
  }
  throw new ApiError(
    0,
    'no_room',
    'Not saved: there is no internet, and this device has no room left to keep it. Try again when the internet is back.',
    'محفوظ نہیں ہوا: انٹرنیٹ نہیں ہے اور اس موبائل میں جگہ بھی نہیں بچی۔ انٹرنیٹ آنے پر دوبارہ کوشش کریں۔',
  )
}
