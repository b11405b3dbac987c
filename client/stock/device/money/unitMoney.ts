import { useShopQuery } from '../../../foundation/connection/queries.ts'

export const useUnitMoneyQuery = (id: string) => useShopQuery(`/api/v1/devices/${id}/money`)

export const receiptPath = (paymentId: string) =>
  `/api/v1/payments/${paymentId}/receipt?format=thermal` as const
