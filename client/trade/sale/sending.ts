import type { SaleRequest, SavedSale } from '../../../contract/trade/sales.ts'
import type { Entry } from '../../foundation/connection/entries.ts'
import { isQueued } from '../../foundation/connection/outbox.ts'
import { ApiError } from '../../foundation/connection/requests.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { isStaleRecordError } from '../../foundation/corrections/index.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'
import { deviceTitle } from '../../stock/units/labels.ts'
import { reloadPartyIfFreeMoneySpent } from '../customer.ts'
import type { Cart } from './cart/useCart.ts'
import type { SaleDraftProps } from './figures.ts'
import { toWaitingSaleForm } from './held/resume.ts'
import { toSaleRequest } from './request.ts'

/**
 * Saves the sale. Without a connection, a new sale goes into the outbox. An edit never does, because the saved bill may have
 * changed by the time it is sent. If the server refuses the sale, loads again what has changed in the meantime.
 */
export function useSaleSubmission({ draft, figures, changeDraft }: SaleDraftProps, cart: Cart, entry: Entry) {
  const { replaces, reason } = draft

  /** Says what was sold to whom, and for how much, because a waiting sale has no number yet. */
  function describeSale({ paid }: SaleRequest) {
    const translate = currentTranslator()
    return [
      translate('counter.sell'),
      formatMoney(paid),
      figures.unpaid > 0 && `${translate('counter.udhaar')} ${formatMoney(figures.unpaid)}`,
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

  async function save(request: SaleRequest): Promise<SavedSale | undefined> {
    if (replaces)
      return replaceMutation.mutateAsync({
        ...request,
        reason: reason.trim(),
        bill_token: replaces.bill_token,
      })
    const answer = await createMutation.mutateAsync(request)
    return isQueued(answer) ? undefined : answer
  }

  function refreshAfterRefusal(refusal: unknown) {
    const isStale = isStaleRecordError(refusal)
    // A price, a tax or the shop's settings have changed. Show what this bill comes to now.
    if (isStale || (refusal instanceof ApiError && refusal.code === 'asking_changed')) cart.refreshTerms()
    // The bill has changed. What was typed stays on the screen, but a reload opens the bill as it is now.
    if (isStale && replaces) entry.end()
    void reloadPartyIfFreeMoneySpent(refusal, draft.party, (party) =>
      changeDraft((latestDraft) => (latestDraft.party?.id === party.id ? { party } : {})),
    )
  }

  return {
    isPending,
    /** True while the sale is being saved, or while goods are being looked up that belong on it. */
    isBusy: isPending || cart.isLookingUpGoods,
    error,
    clearError: () => isPending || reset(),
    /** Returns the saved sale, or `undefined` if it is in the outbox. */
    submitSale: (pin?: string) =>
      save(toSaleRequest(draft, figures, pin)).catch((error) => {
        refreshAfterRefusal(error)
        throw error
      }),
  }
}
export type SaleSubmission = ReturnType<typeof useSaleSubmission>
