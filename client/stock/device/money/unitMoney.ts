import { useShopQuery } from '../../../foundation/connection/queries.ts'

export const useUnitMoneyQuery = (id: string) => useShopQuery(`/api/v1/devices/${id}/money`)

export const receiptPath = (payment: string) => `/api/v1/payments/${payment}/receipt?format=thermal` as const
