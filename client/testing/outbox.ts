import { useOutbox } from '../foundation/connection/outbox.ts'

/** Empties the outbox before each test. */
export function clearOutbox() {
  const { queue, remove } = useOutbox.getState()
  for (const { id } of queue) remove(id)
  useOutbox.setState({ sending: false, lastQueuedAt: null })
}
