import { formatWhole } from '../../foundation/format/index.ts'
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
          {pick(refund > 0 ? 'counter.giveBack' : 'ret.takeBack')}:{' '}
          <b className="number text-3xl font-extrabold">{formatWhole(refund)}</b>
        </span>
      )}
      {kept >= 1 && (
        <span className="block text-ink">
          {pick('counter.cut')}: <b className="number">{formatWhole(kept)}</b>
        </span>
      )}
    </>
  )
}
