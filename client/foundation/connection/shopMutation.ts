import { type UseMutationResult, useMutation } from '@tanstack/react-query'
import type { AnswerAt, BodyAt, KnownPath, Method } from '../../../contract/paths.ts'
import { type Entry, hashIfChange, sendEntry, useEntries, useIsMounted } from './entries.ts'
import { isOnline } from './online.ts'
import type { OutboxKind, QueuedWrite } from './outbox.ts'
import { waitForRefresh } from './queries.ts'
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
  // A form with a receipt shows it immediately. All other forms wait until the lists on the screen are up to date.
  const afterSave = options.hasReceipt ? undefined : waitForRefresh
  const getEntry = useEntries()
  const mountedRef = useIsMounted()

  return useMutation({
    mutationFn(variables) {
      const { activeShopId: shopId } = useSession.getState()
      const path = buildPath(variables)
      const body = options.body ? options.body(variables) : variables
      // Give up early if the connection is lost, or if the entry may wait on this device. Otherwise a customer may have to wait
      // for a slow connection. The entry is saved only once, because all tries have the same idempotency key.
      const timeout = options.timeout ?? (isOnline() ? queue && 10_000 : 4_000)
      const write = { method, path, body, shopId, timeout }
      return sendEntry<Answer | QueuedWrite>(options.entry ?? getEntry(path, hashIfChange(write)), write, {
        mountedRef,
        afterSave,
        waitingListFields: queue && { ...queue, label: queue.label(variables) },
      })
    },
  })
}
