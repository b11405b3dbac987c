import { useRef } from 'react'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import type { SaleRequest, SavedSale } from '../../../contract/trade/sales.ts'
import type { Entry } from '../../foundation/connection/entries.ts'
import { ApiError } from '../../foundation/connection/requests.ts'
import { isQueued, useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'
import { useSaleRules } from '../saleRules.ts'
import type { Bill } from './bill.ts'
import { billFigures } from './figures.ts'
import { approvalFor } from './rules.ts'

const pinLater = () =>
  new ApiError(
    0,
    'pin_later',
    'Not sold yet: this price needs the owner’s PIN, and there is no internet to check it. Confirm again if the owner agrees: the sale then waits on this device for his PIN.',
    'ابھی نہیں بکا: اس قیمت کے لیے مالک کا پن چاہیے، اور اسے چیک کرنے کو انٹرنیٹ نہیں۔ مالک راضی ہو تو دوبارہ پکا کریں: سیل اس ڈیوائس پر اس کے پن کا انتظار کرے گی۔',
  )

/**
 * Saves the sale. Without a connection, a new sale goes into the outbox. An edit never does, because the saved bill may have
 * changed by the time it is sent.
 */
export function useSaleSending(bill: Bill, shop: ShopSettings | undefined, entry: Entry) {
  const { replaces, reason } = bill
  const rules = useSaleRules()
  const knowsOfPin = useRef(false)

  /**
   * Checks the price rules before a sale goes into the outbox. The server could only refuse it after the customer has left with
   * the goods.
   */
  function objection() {
    if (approvalFor(bill, billFigures(bill, shop), rules) !== 'pin' || knowsOfPin.current) return
    knowsOfPin.current = true
    return pinLater()
  }

  const create = useShopMutation('POST', () => '/api/v1/sales', {
    entry,
    hasReceipt: true,
    queue: {
      kind: 'sale',
      label: ({ paid }) => `${currentTranslator()('counter.sell')} · ${formatMoney(paid)}`,
      objection,
    },
  })
  const replace = useShopMutation('POST', () => `/api/v1/sales/${replaces?.id}/replace`, {
    entry,
    hasReceipt: true,
  })
  const { isPending, error, reset } = replaces ? replace : create
  return {
    isPending,
    error,
    forgetError() {
      if (isPending) return
      knowsOfPin.current = false
      reset()
    },
    /** Returns the saved sale, or `undefined` if it is in the outbox. */
    async submitSale(request: SaleRequest): Promise<SavedSale | undefined> {
      if (replaces) {
        const { bill_token, loaded } = replaces
        const { total } = billFigures(bill, shop)
        // `undefined` leaves the saved amount of cash unchanged, and `null` removes it.
        const cash_tendered =
          request.cash_tendered ?? (bill.cashGiven === loaded.cashGiven ? undefined : null)
        return replace.mutateAsync({ ...request, cash_tendered, total, reason: reason.trim(), bill_token })
      }
      const answer = await create.mutateAsync(request)
      return isQueued(answer) ? undefined : answer
    },
  }
}
