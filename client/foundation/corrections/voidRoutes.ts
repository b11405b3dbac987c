import type { VoidableKind } from '../../../contract/corrections.ts'

type VoidPath =
  | `/api/v1/${'sales' | 'purchases' | 'payments' | 'expenses' | 'exchanges' | 'returns'}/${string}/void`
  | `/api/v1/repairs/${string}/cancel`

interface Routes {
  /** The path of the POST request that deletes a record with a reason. */
  remove: (id: string) => VoidPath
  /** The path of the screen that edits a record, if there is one. */
  edit?: (id: string) => string
}

export const voidRoutes: Record<VoidableKind, Routes> = {
  sale: { remove: (id) => `/api/v1/sales/${id}/void`, edit: (id) => `/sales/${id}` },
  purchase: { remove: (id) => `/api/v1/purchases/${id}/void`, edit: (id) => `/purchases/${id}` },
  repair: { remove: (id) => `/api/v1/repairs/${id}/cancel`, edit: (id) => `/repairs/${id}` },
  payment: { remove: (id) => `/api/v1/payments/${id}/void` },
  lending: { remove: (id) => `/api/v1/payments/${id}/void` },
  expense: { remove: (id) => `/api/v1/expenses/${id}/void` },
  exchange: { remove: (id) => `/api/v1/exchanges/${id}/void` },
  saleReturn: { remove: (id) => `/api/v1/returns/${id}/void` },
  purchaseReturn: { remove: (id) => `/api/v1/returns/${id}/void` },
}
