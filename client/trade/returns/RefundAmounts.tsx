import { formatMoney } from '../../foundation/format/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/**
 * Shows how much the customer gets back for a return, and how much the shop keeps. If `refund` is negative, the customer has to
 * give that amount back to the shop.
 */
export function RefundAmounts({ refund, kept }: { refund: number; kept: number }) {
  const { pick } = useUiLanguage()
  return (
    <>
      {refund !== 0 && (
        <span className="block text-ink">
          {pick(refund > 0 ? 'counter.giveBackCustomer' : 'ret.takeBack')}
          <b className="number block text-3xl font-extrabold">{formatMoney(Math.abs(refund))}</b>
        </span>
      )}
      {kept >= 1 && (
        <span className="block text-ink">
          {pick('counter.cut')}: <b className="number">{formatMoney(kept)}</b>
        </span>
      )}
    </>
  )
}
