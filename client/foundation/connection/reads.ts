import { onlineManager } from '@tanstack/react-query'
import type { CashAccount } from '../../../contract/accounts.ts'
import type { Brand, CatalogueKind, CatalogueRow, Colour, Model } from '../../../contract/catalogue.ts'
import type { NotificationMessage, NotificationSettings } from '../../../contract/messages.ts'
import type { Party, PartyChanges, PartyFilter, PartyRequest, Statement } from '../../../contract/parties.ts'
import type { Payment } from '../../../contract/payments.ts'
import { findKnownParties } from './knownParties.ts'
import { queryString, useInvalidateShop, useShopQuery } from './queries.ts'
import { apiRequest } from './requests.ts'
import { useShopMutation } from './shopMutation.ts'

/*
 * The reads and writes that several subjects share. Screens that ask for the same thing share one answer.
 */

// The catalogue rarely changes, and every device form needs all of it.
const catalogue = { staleTime: 5 * 60_000 }

export const useBrandsQuery = (category = '') =>
  useShopQuery<Brand[]>(
    ['brands', category],
    `/api/v1/catalogue/brands${queryString({ category })}`,
    catalogue,
  )

/** Reads nothing until there is a brand or a text to search for. */
export const useModelsQuery = (brandId = '', q = '', category = '') =>
  useShopQuery<Model[]>(
    ['models', brandId, q, category],
    brandId || q ? `/api/v1/catalogue/models${queryString({ brand_id: brandId, q, category })}` : null,
    catalogue,
  )
export const useStoragesQuery = () =>
  useShopQuery<CatalogueRow[]>(['storages'], '/api/v1/catalogue/storages', catalogue)
export const useColoursQuery = () =>
  useShopQuery<Colour[]>(['colours'], '/api/v1/catalogue/colours', catalogue)

/** Each edit is done when the lists that show it have been read again. */
export function useCatalogueEdits() {
  const refresh = useInvalidateShop()
  const edit = async <Answer>(method: string, path: string, body?: object) => {
    const answer = await apiRequest<Answer>(method, `/api/v1/catalogue/${path}`, body)
    await refresh('brands', 'models', 'storages', 'colours')
    return answer
  }
  return {
    add: <Row extends CatalogueRow>(kind: CatalogueKind, body: object) => edit<Row>('POST', kind, body),
    rename: (kind: CatalogueKind, id: string, body: object) =>
      edit<CatalogueRow>('PATCH', `${kind}/${id}`, body),
    remove: (kind: CatalogueKind, id: string) => edit<void>('DELETE', `${kind}/${id}`),
  }
}

export const usePartiesQuery = (filters: PartyFilter = {}) =>
  useShopQuery<Party[]>(['parties', filters], `/api/v1/parties${queryString(filters)}`, {
    search: Boolean(filters.q),
    // Not while the server answers: its order is another one, and the row under a thumb would change.
    known: () => (onlineManager.isOnline() ? undefined : findKnownParties(filters)),
  })
export const usePartyQuery = (id?: string | null) =>
  useShopQuery<Party>(['party', id], id ? `/api/v1/parties/${id}` : null, {
    known: () => findKnownParties()?.find((party) => party.id === id),
  })
export const usePartyStatementQuery = (id?: string | null) =>
  useShopQuery<Statement>(['statement', id], id ? `/api/v1/ledger/parties/${id}/statement` : null)

export const useCreateParty = () => useShopMutation<PartyRequest, Party>('POST', () => '/api/v1/parties')
export const useUpdateParty = () =>
  useShopMutation<PartyChanges & { id: string }, Party>('PATCH', ({ id }) => `/api/v1/parties/${id}`, {
    body: ({ id, ...changes }) => changes,
  })

export const useCashAccountsQuery = () => useShopQuery<CashAccount[]>(['cash'], '/api/v1/ledger/accounts')
export const usePaymentsQuery = (filters: object = {}) =>
  useShopQuery<Payment[]>(['payments', filters], `/api/v1/payments${queryString(filters)}`)

export const useNotificationSettingsQuery = (on = true) =>
  useShopQuery<NotificationSettings>(['notif-settings'], on ? '/api/v1/notifications/settings' : null)
export const useMessagesQuery = () =>
  useShopQuery<NotificationMessage[]>(['messages'], '/api/v1/notifications')

/** Whether the server can read photos and answer questions, and how much of that is left today. */
export interface AiStatus {
  configured: boolean
  used_today: number
  limit: number
}
export const useAiStatusQuery = () => useShopQuery<AiStatus>(['ai-status'], '/api/v1/ai/status')
