import { EmptyNote, LoadState } from '../../foundation/kit/index.ts'

/**
 * Shown if the shop has no unit in stock. `isFetching`: the empty answer is being read again. Somebody may just have entered the
 * first unit, so don't say yet that there is none.
 */
export function NoUnitsNote({ isFetching }: { isFetching: boolean }) {
  if (isFetching) return <LoadState />
  return <EmptyNote text="stock.noDevices" />
}
