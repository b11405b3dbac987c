import { managerRoles } from '../../../contract/users/roles.ts'
import { EmptyNote, LoadState } from '../../foundation/kit/index.ts'
import { useVisibilityFilter } from '../../foundation/visibility.ts'

const oldStockAction = { to: '/stock/opening', label: 'opening.kind' } as const

/** The link to the page for phones that the shop already had before it used Veltora. Only owners and managers get it. */
export const useOldStockAction = () =>
  useVisibilityFilter()({ roles: managerRoles, needs: 'devices' }) && oldStockAction

/**
 * Shown if the shop has no unit in stock. `isFetching`: the empty answer is being read again. Somebody may just have entered the
 * first unit, so don't say yet that there is none.
 */
export function NoUnitsNote({ isFetching }: { isFetching: boolean }) {
  if (isFetching) return <LoadState />
  return <EmptyNote text="stock.noDevices" />
}
