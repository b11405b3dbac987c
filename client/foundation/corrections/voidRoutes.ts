import type { VoidableKind } from '../../../contract/corrections.ts'

type VoidPath =
  | `/api/v1/${'sales' | 'purchases' | 'payments' | 'expenses' | 'exchanges' | 'returns'}/${string}/void`
  | `/api/v1/repairs/${string}/cancel`

interface Routes {
  /** The path of the POST request that deletes a record with a reason. */
  deletePath: (id: string) => VoidPath
  /** The path of the screen that edits a record, if there is one. */
  editPath?: (id: string) => string
}

export const voidRoutes: Record<VoidableKind, Routes> = {
  sale: { deletePath: (id) => `/api/v1/sales/${id}/void`, editPath: (id) => `/sales/${id}` },
  purchase: { deletePath: (id) => `/api/v1/purchases/${id}/void`, editPath: (id) => `/purchases/${id}` },
  repair: { deletePath: (id) => `/api/v1/repairs/${id}/cancel`, editPath: (id) => `/repairs/${id}` },
  payment: { deletePath: (id) => `/api/v1/payments/${id}/void` },
  lending: { deletePath: (id) => `/api/v1/payments/${id}/void` },
  expense: { deletePath: (id) => `/api/v1/expenses/${id}/void` },
  exchange: { deletePath: (id) => `/api/v1/exchanges/${id}/void` },
  saleReturn: { deletePath: (id) => `/api/v1/returns/${id}/void` },
  purchaseReturn: { deletePath: (id) => `/api/v1/returns/${id}/void` },
}
