import { useOutbox } from '../foundation/connection/outbox.ts'

export function clearOutbox() {
  const { queue, remove } = useOutbox.getState()
  for (const { id } of queue) remove(id)
  useOutbox.setState({ sending: false, lastQueuedAt: null })
}
