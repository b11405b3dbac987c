import { useState } from 'react'
import type { CatalogueKind } from '../../../contract/catalogue.ts'
import type { Day } from '../../../contract/days.ts'
import type { CashAccount } from '../../../contract/ledger/accounts.ts'
import type { PartyFilter } from '../../../contract/parties.ts'
import type { BodyAt } from '../../../contract/paths.ts'
import type { DeviceFilter } from '../../../contract/stock/devices.ts'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import { findCachedParties } from './cachedParties.ts'
import { isOnline } from './online.ts'
import { queryString, useShopQuery, waitForRefresh } from './queries.ts'
import { apiPatch, apiPost, apiRequest } from './requests.ts'
import { useTradeLines } from './session.ts'

/*
 * The reads and writes that several subjects share. Screens that ask for the same thing share one answer.
 */

// The catalogue rarely changes, and every device form needs all of it.
const catalogue = { staleTime: 5 * 60_000 }

export const useBrandsQuery = (category = '') =>
  useShopQuery(`/api/v1/catalogue/brands${queryString({ category })}`, catalogue)

/** Reads nothing until there is a brand or a text to search for. */
export const useModelsQuery = (brandId = '', q = '', category = '') =>
  useShopQuery(
    brandId || q ? `/api/v1/catalogue/models${queryString({ brand_id: brandId, q, category })}` : null,
    { ...catalogue, search: Boolean(q) },
  )
export const useStoragesQuery = () => useShopQuery('/api/v1/catalogue/storages', catalogue)
export const useColoursQuery = () => useShopQuery('/api/v1/catalogue/colours', catalogue)

/** Each edit is done when the lists that show it have been read again. */
export const catalogueEdits = {
  add: (kind: CatalogueKind, body: BodyAt<'POST', `/api/v1/catalogue/${CatalogueKind}`>) =>
    done(apiPost(`/api/v1/catalogue/${kind}`, body)),
  rename: (kind: CatalogueKind, id: string, body: { name: string; gigabytes?: number }) =>
    done(apiPatch(`/api/v1/catalogue/${kind}/${id}`, body)),
  remove: (kind: CatalogueKind, id: string) => done(apiRequest('DELETE', `/api/v1/catalogue/${kind}/${id}`)),
}

async function done<Answer>(edit: Promise<Answer>) {
  const answer = await edit
  await waitForRefresh()
  return answer
}

export const usePartiesQuery = (filters: PartyFilter | null = {}) =>
  useShopQuery(filters && `/api/v1/parties${queryString(filters)}`, {
    search: Boolean(filters?.q),
    // Not while the server answers: its order is another one, and the row under a thumb would change.
    readPlaceholder: () => (isOnline() || !filters ? undefined : findCachedParties(filters)),
  })
/** They are who was asked for, not who stood there before. Without a connection those whom the device knows are the answer. */
export const arePartiesLoaded = ({ isPlaceholderData, fetchStatus }: ReturnType<typeof usePartiesQuery>) =>
  !isPlaceholderData || fetchStatus === 'paused'
export const usePartyQuery = (id?: string | null, options = {}) =>
  useShopQuery(id ? `/api/v1/parties/${id}` : null, {
    readPlaceholder: () => findCachedParties()?.find((party) => party.id === id),
    ...options,
  })
/** For money that is reckoned from his balance: nobody until it has been read now. Without a connection, as the device knows him. */
export function useFreshParty(id: string | null) {
  const { data, isFetchedAfterMount, fetchStatus, error, refetch } = usePartyQuery(id, { staleTime: 0 })
  // Once the form is there it stays, also while he is read again because the connection is back.
  const [isThere, setThere] = useState(false)
  if (!isThere && data && (isFetchedAfterMount || fetchStatus === 'paused')) setThere(true)
  return { party: isThere ? data : undefined, error, refetch }
}

/** What is on hand, of one kind of units or of everything. */
export const useStockStatusQuery = (category: DeviceCategory | '' = '', on = true) =>
  useShopQuery(on ? `/api/v1/devices/stock-status${queryString({ category })}` : null)

/**
 * Whether the shop trades these goods, or still has some of a line that it gave up: then the way to them stays open.
 * Undefined until that is known.
 */
export function useHasGoods(line: 'devices' | 'accessories'): boolean | undefined {
  const trades = useTradeLines()[line]
  const { data, isLoading } = useStockStatusQuery('', !trades)
  if (trades) return true
  return isLoading ? undefined : Boolean(data?.[line === 'devices' ? 'units' : 'items'].on_hand)
}

export const useDevicesQuery = (filters: DeviceFilter = {}) =>
  useShopQuery(`/api/v1/devices${queryString(filters)}`, { search: Boolean(filters.q) })
export const useDeviceQuery = (id?: string | null) => useShopQuery(id ? `/api/v1/devices/${id}` : null)

export const useCashAccountsQuery = () => useShopQuery('/api/v1/ledger/accounts')

/** The one that money moves through unless somebody chooses another. */
export const mainAccount = (accounts: CashAccount[] | undefined) =>
  accounts?.find(({ is_default }) => is_default) ?? accounts?.[0]
export const useDashboardQuery = () => useShopQuery('/api/v1/reports/dashboard')
export const useDayReportQuery = ({ from, to }: { from: Day; to: Day }) =>
  useShopQuery(`/api/v1/reports/day${queryString({ date_from: from, date_to: to })}`)
export const useTallyAccessQuery = (on = true) => useShopQuery(on ? '/api/v1/staff-access/stock_tally' : null)
export const useAiStatusQuery = () => useShopQuery('/api/v1/ai/status')
