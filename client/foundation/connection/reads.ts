import { useState } from 'react'
import type { CatalogueKind } from '../../../contract/catalogue.ts'
import type { Day } from '../../../contract/days.ts'
import type { CashAccount } from '../../../contract/money/accounts.ts'
import type { PartyFilter } from '../../../contract/parties.ts'
import type { BodyAt } from '../../../contract/paths.ts'
import type { DeviceFilter } from '../../../contract/stock/devices.ts'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import { findCachedParties } from './cachedParties.ts'
import { useOnline } from './online.ts'
import { queryString, useShopQuery, waitForRefresh } from './queries.ts'
import { apiPatch, apiPost, apiRequest } from './requests.ts'
import { useTradeLines } from './session.ts'

/* Reads and writes that several subjects share, so that their screens share the cached answers, too. */

// Cache the catalogue for longer: it rarely changes, and every form for a unit needs all of it.
const catalogueOptions = { staleTime: 5 * 60_000 }

export const useBrandsQuery = (category = '') =>
  useShopQuery(`/api/v1/catalogue/brands${queryString({ category })}`, catalogueOptions)

/** Reads the models of a brand, or those that match a search text (`q`). Without either, nothing is read. */
export const useModelsQuery = (brandId = '', q = '', category = '') =>
  useShopQuery(
    brandId || q ? `/api/v1/catalogue/models${queryString({ brand_id: brandId, q, category })}` : null,
    { ...catalogueOptions, search: Boolean(q) },
  )
export const useStoragesQuery = () => useShopQuery('/api/v1/catalogue/storages', catalogueOptions)
export const useColoursQuery = () => useShopQuery('/api/v1/catalogue/colours', catalogueOptions)

/** Functions that change the catalogue. Each resolves when the lists on the screen are up to date. */
export const catalogueEdits = {
  add: (kind: CatalogueKind, body: BodyAt<'POST', `/api/v1/catalogue/${CatalogueKind}`>) =>
    waitUntilRefreshed(apiPost(`/api/v1/catalogue/${kind}`, body)),
  rename: (kind: CatalogueKind, id: string, body: { name: string; gigabytes?: number }) =>
    waitUntilRefreshed(apiPatch(`/api/v1/catalogue/${kind}/${id}`, body)),
  remove: (kind: CatalogueKind, id: string) =>
    waitUntilRefreshed(apiRequest('DELETE', `/api/v1/catalogue/${kind}/${id}`)),
}

async function waitUntilRefreshed<Answer>(edit: Promise<Answer>) {
  const answer = await edit
  await waitForRefresh()
  return answer
}

/** Reads a list of parties. While the connection is lost, and until the server answers again, it shows the cached ones. */
export function usePartiesQuery(filters: PartyFilter | null = {}) {
  const isOnline = useOnline()
  const [showsCachedParties, setShowsCachedParties] = useState(!isOnline)
  // Don't show the cached parties earlier: they are sorted differently, so the rows would move when the answer arrives.
  const readPlaceholder = () => (showsCachedParties && filters ? findCachedParties(filters) : undefined)
  const query = useShopQuery(filters && `/api/v1/parties${queryString(filters)}`, {
    search: Boolean(filters?.q),
    readPlaceholder,
  })
  const isAnswered = query.isSuccess && !query.isPlaceholderData
  if (!isOnline && !showsCachedParties) setShowsCachedParties(true)
  if (isOnline && showsCachedParties && isAnswered) setShowsCachedParties(false)
  // An error that arrives late must not replace the cached parties.
  const cachedParties = query.isLoadingError ? readPlaceholder() : undefined
  return cachedParties
    ? ({ ...query, data: cachedParties, isPlaceholderData: true, error: null } as unknown as typeof query)
    : query
}
export const usePartyQuery = (id?: string | null, options = {}) =>
  useShopQuery(id ? `/api/v1/parties/${id}` : null, {
    readPlaceholder: () => findCachedParties()?.find((party) => party.id === id),
    ...options,
  })
/**
 * Returns a party with its newest balance, for forms that calculate with it. Offline, the cached balance is used. `party` is
 * `undefined` while it is loading.
 */
export function useFreshParty(id: string | null) {
  const { data, isFetchedAfterMount, fetchStatus, error, refetch } = usePartyQuery(id, { staleTime: 0 })
  // Once the form is shown, don't hide it when the party is read again.
  const [isReady, setReady] = useState(false)
  if (!isReady && data && (isFetchedAfterMount || fetchStatus === 'paused')) setReady(true)
  return { party: isReady ? data : undefined, error, refetch }
}

/** The goods on hand, for one category of units or for everything. */
export const useStockStatusQuery = (category: DeviceCategory | '' = '', isEnabled = true) =>
  useShopQuery(isEnabled ? `/api/v1/devices/stock-status${queryString({ category })}` : null)

/** Whether the shop sells these goods, or still has some of them in stock. `undefined`: this isn't known yet. */
export function useHasGoods(tradeLine: 'devices' | 'accessories'): boolean | undefined {
  const sellsGoods = useTradeLines()[tradeLine]
  const { data, isLoading } = useStockStatusQuery('', !sellsGoods)
  if (sellsGoods) return true
  return isLoading ? undefined : Boolean(data?.[tradeLine === 'devices' ? 'units' : 'items'].on_hand)
}

export const useDevicesQuery = (filters: DeviceFilter = {}) =>
  useShopQuery(`/api/v1/devices${queryString(filters)}`, { search: Boolean(filters.q) })
export const useDeviceQuery = (id?: string | null) => useShopQuery(id ? `/api/v1/devices/${id}` : null)

export const useCashAccountsQuery = () => useShopQuery('/api/v1/ledger/accounts')

/** The account that is used unless the user chooses another one. */
export const findDefaultAccount = (accounts: CashAccount[] | undefined) =>
  accounts?.find(({ is_default }) => is_default) ?? accounts?.[0]
export const useDashboardQuery = () => useShopQuery('/api/v1/reports/dashboard')
export const useDayReportQuery = ({ from, to }: { from: Day; to: Day }) =>
  useShopQuery(`/api/v1/reports/day${queryString({ date_from: from, date_to: to })}`)
export const useTallyAccessQuery = (isEnabled = true) =>
  useShopQuery(isEnabled ? '/api/v1/staff-access/stock_tally' : null)
export const useAiStatusQuery = () => useShopQuery('/api/v1/ai/status')
