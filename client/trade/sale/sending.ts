import type { ShopSettings } from '../../../contract/settings/settings.ts'
import type { SaleRequest, SavedSale } from '../../../contract/trade/sales.ts'
import type { Entry } from '../../foundation/connection/entries.ts'
import { isQueued } from '../../foundation/connection/outbox.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'
import { deviceTitle } from '../../stock/units/labels.ts'
import type { SaleDraft } from './draft.ts'
import { calculateSaleFigures } from './figures.ts'
import { toWaitingSaleForm } from './held/resume.ts'

/**
 * Saves the sale. Without a connection, a new sale goes into the outbox. An edit never does, because the saved bill may have
 * changed by the time it is sent.
 */
export function useSaleSubmission(draft: SaleDraft, shop: ShopSettings | undefined, entry: Entry) {
  const { replaces, reason } = draft

  /** Says what was sold to whom, and for how much, because a waiting sale has no number yet. */
  function describeSale({ paid }: SaleRequest) {
    const translate = currentTranslator()
    const { unpaid } = calculateSaleFigures(draft, shop)
    return [
      translate('counter.sell'),
      formatMoney(paid),
      unpaid > 0 && `${translate('counter.udhaar')} ${formatMoney(unpaid)}`,
      draft.party?.name,
      ...draft.lines.map(({ device }) => deviceTitle(device)),
      ...draft.misc.map(({ description }) => description),
    ]
      .filter(Boolean)
      .join(' · ')
  }

  const createMutation = useShopMutation('POST', () => '/api/v1/sales', {
    entry,
    hasReceipt: true,
    queue: {
      kind: 'sale',
      label: describeSale,
      form: toWaitingSaleForm(draft),
    },
  })
  const replaceMutation = useShopMutation('POST', () => `/api/v1/sales/${replaces?.id}/replace`, {
    entry,
    hasReceipt: true,
  })
  const { isPending, error, reset } = replaces ? replaceMutation : createMutation
  return {
    isPending,
    error,
    clearError: () => isPending || reset(),
    /** Returns the saved sale, or `undefined` if it is in the outbox. */
    async submitSale(request: SaleRequest): Promise<SavedSale | undefined> {
      if (replaces)
        return replaceMutation.mutateAsync({
          ...request,
          reason: reason.trim(),
          bill_token: replaces.bill_token,
        })
      const answer = await createMutation.mutateAsync(request)
      return isQueued(answer) ? undefined : answer
    },
  }
}
