import { onlineManager, type UseQueryResult } from '@tanstack/react-query'
import type { CatalogueKind } from '../../../contract/catalogue.ts'
import type { Day } from '../../../contract/days.ts'
import type { PartyChanges, PartyFilter } from '../../../contract/parties.ts'
import type { BodyAt } from '../../../contract/paths.ts'
import type { DeviceFilter } from '../../../contract/stock/devices.ts'
import type { SavedVerification } from '../../../contract/stock/id-check.ts'

import type { LoanFilter } from '../../../contract/stock/loans.ts'
import { type DeviceCategory, serialKey } from '../../../contract/stock/values.ts'
import type { SaleStatus } from '../../../contract/trade/values.ts'
import { digitsOnly } from '../format/numbers.ts'
import { findKnownParties } from './knownParties.ts'
import { useLongList } from './longLists.ts'
import { queryString, refreshed, useShopQuery } from './queries.ts'
import { apiPatch, apiPost, apiRequest } from './requests.ts'
import { useTradeLines } from './session.ts'
import { useShopMutation } from './shopMutation.ts'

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
  await refreshed()
  return answer
}

export const usePartiesQuery = (filters: PartyFilter | null = {}) =>
  useShopQuery(filters && `/api/v1/parties${queryString(filters)}`, {
    search: Boolean(filters?.q),
    // Not while the server answers: its order is another one, and the row under a thumb would change.
    known: () => (onlineManager.isOnline() || !filters ? undefined : findKnownParties(filters)),
  })
/** They are who was asked for, not who stood there before. Without a connection those whom the device knows are the answer. */
export const areAnswered = ({ isPlaceholderData, fetchStatus }: ReturnType<typeof usePartiesQuery>) =>
  !isPlaceholderData || fetchStatus === 'paused'
export const usePartyQuery = (id?: string | null) =>
  useShopQuery(id ? `/api/v1/parties/${id}` : null, {
    known: () => findKnownParties()?.find((party) => party.id === id),
  })
export const usePartyStatementQuery = (id?: string | null) =>
  useShopQuery(id ? `/api/v1/ledger/parties/${id}/statement` : null)

export const useCreateParty = () => useShopMutation('POST', () => '/api/v1/parties')
export const useUpdateParty = () =>
  useShopMutation('PATCH', ({ id }: PartyChanges & { id: string }) => `/api/v1/parties/${id}`, {
    body: ({ id, ...changes }) => changes,
  })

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
export const useAddDeviceEvent = () =>
  useShopMutation(
    'POST',
    ({ id }: BodyAt<'POST', `/api/v1/devices/${string}/events`> & { id: string }) =>
      `/api/v1/devices/${id}/events`,
    {
      body: ({ id, ...event }) => event,
    },
  )

export const useLoansQuery = (filters: LoanFilter = {}) =>
  useShopQuery(`/api/v1/loans${queryString(filters)}`)
export const useDeviceOptionsQuery = () => useShopQuery('/api/v1/devices/options')
export const useDeviceHistoryQuery = (id?: string | null) =>
  useShopQuery(id ? `/api/v1/devices/${id}/history` : null)

/** Null: the unit has no ID check yet. An entry of its history leads to the check of that time. */
export const useVerificationQuery = (
  id?: string | null,
  at?: string | null,
): UseQueryResult<SavedVerification | null> =>
  useShopQuery(id ? `/api/v1/devices/${id}/verification${queryString({ at })}` : null, { mayBeNone: true })

/** Reads nothing until the text holds a whole IMEI. */
export function useImeiLookupQuery(text: string) {
  const digits = digitsOnly(text)
  return useShopQuery(digits.length === 15 ? `/api/v1/devices/imei/${digits}` : null)
}

/** Digits alone are an IMEI that is still being typed. */
export function useSerialLookupQuery(text: string) {
  const serial = serialKey(text)
  const isSerial = serial.length >= 4 && /\D/.test(serial)
  return useShopQuery(isSerial ? `/api/v1/devices/imei/${encodeURIComponent(serial)}` : null)
}

export const useSalesQuery = (filters: { status?: SaleStatus | undefined } = {}) =>
  useLongList(`/api/v1/sales${queryString(filters)}`)
export const useSaleQuery = (id?: string | null) => useShopQuery(id ? `/api/v1/sales/${id}` : null)
export const usePurchasesQuery = () => useLongList('/api/v1/purchases')
export const usePurchaseQuery = (id?: string | null) => useShopQuery(id ? `/api/v1/purchases/${id}` : null)

export const useCashAccountsQuery = () => useShopQuery('/api/v1/ledger/accounts')
export const usePaymentsQuery = (filters: { id?: string; date_from?: Day; date_to?: Day } = {}) =>
  useLongList(`/api/v1/payments${queryString(filters)}`)

export const useNotificationSettingsQuery = (on = true) =>
  useShopQuery(on ? '/api/v1/notifications/settings' : null)
export const useMessagesQuery = (failed: boolean) =>
  useLongList(`/api/v1/notifications${queryString({ failed: failed || undefined })}`)

export const useDashboardQuery = () => useShopQuery('/api/v1/reports/dashboard')
export const useDayReportQuery = ({ from, to }: { from: Day; to: Day }) =>
  useShopQuery(`/api/v1/reports/day${queryString({ date_from: from, date_to: to })}`)
export const useTallyAccessQuery = (on = true) => useShopQuery(on ? '/api/v1/staff-access/stock_tally' : null)

export const useAiStatusQuery = () => useShopQuery('/api/v1/ai/status')
