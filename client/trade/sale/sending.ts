import type { SaleRequest, SavedSale } from '../../../contract/trade/sales.ts'
import { isQueued, useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'
import type { SaleEdit } from './opening.ts'

/** A new sale waits on the device while there is no connection. An edit never does: its bill may have changed by then. */
export function useSaleSending(edit: SaleEdit | undefined, reason: string) {
  const create = useShopMutation('POST', () => '/api/v1/sales', {
    queue: {
      kind: 'sale',
      label: ({ paid }) => `${currentTranslator()('counter.sell')} · ${formatMoney(paid)}`,
    },
  })
  const replace = useShopMutation('POST', () => `/api/v1/sales/${edit?.id}/replace`, { key: () => edit!.key })
  const { isPending, error, reset } = edit ? replace : create
  return {
    isPending,
    error,
    forgetError: () => isPending || reset(),
    /** Answers the saved sale, or nothing when it waits. */
    async submitSale(request: SaleRequest): Promise<SavedSale | undefined> {
      if (edit) return replace.mutateAsync({ ...request, reason: reason.trim() })
      const answer = await create.mutateAsync(request)
      return isQueued(answer) ? undefined : answer
    },
  }
}
