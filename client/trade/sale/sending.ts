import type { SaleRequest, SavedSale } from '../../../contract/trade/sales.ts'
import { isQueued, useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'
import type { Bill } from './bill.ts'

/** A new sale waits on the device while there is no connection. An edit never does: its bill may have changed by then. */
export function useSaleSending({ replaces, reason }: Bill) {
  const create = useShopMutation('POST', () => '/api/v1/sales', {
    queue: {
      kind: 'sale',
      label: ({ paid }) => `${currentTranslator()('counter.sell')} · ${formatMoney(paid)}`,
    },
  })
  const replace = useShopMutation('POST', () => `/api/v1/sales/${replaces?.id}/replace`, {
    key: () => replaces!.key,
  })
  const { isPending, error, reset } = replaces ? replace : create
  return {
    isPending,
    error,
    forgetError: () => isPending || reset(),
    /** Answers the saved sale, or nothing when it waits. */
    async submitSale(request: SaleRequest): Promise<SavedSale | undefined> {
      if (replaces) return replace.mutateAsync({ ...request, reason: reason.trim() })
      const answer = await create.mutateAsync(request)
      return isQueued(answer) ? undefined : answer
    },
  }
}
