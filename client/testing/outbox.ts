import { newUuid } from '../foundation/connection/keys.ts'
import { useOutbox } from '../foundation/connection/outbox.ts'

export function clearOutbox() {
  const { entries, remove } = useOutbox.getState()
  for (const { id } of entries) remove(id)
  useOutbox.setState({ sending: false, lastQueuedAt: null })
}

/** Adds a payment of 800 to the writes that wait on this device. */
export const queuePayment = (party_id: string, direction: 'in' | 'out') =>
  useOutbox.getState().put({
    id: newUuid(),
    kind: 'payment',
    method: 'POST',
    path: '/api/v1/payments',
    label: '',
    body: { party_id, direction, amount: 800 },
    shopId: null,
    userId: null,
    userName: undefined,
    error: null,
  })
