import { useNavigate } from 'react-router'
import { toPaisa, toRupees } from '../../../../contract/money.ts'
import type { ReturnRecord, SavedReturn } from '../../../../contract/trade/returns.ts'
import { Button, DonePanel } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { RefundAmounts } from '../RefundAmounts.tsx'

export interface DoneReturn {
  savedReturn: SavedReturn
  /** After a correction: the return as it was before. Its money was already paid out. */
  correctedReturn?: ReturnRecord | undefined
  partyId: string | undefined
  /** The first returned unit. */
  unitId: string | null | undefined
  isReturnedForFault: boolean
  /** The returned unit now has the status "faulty", and not "in stock". */
  isMarkedFaulty: boolean
}

export function ReturnDone({
  savedReturn,
  correctedReturn,
  partyId,
  unitId,
  isReturnedForFault,
  isMarkedFaulty,
  onNewReturn,
}: DoneReturn & { onNewReturn: () => void }) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const buttonProps = { full: true, size: 'md', variant: 'secondary' } as const
  return (
    <DonePanel
      title="counter.returnDone"
      note={
        <>
          <RefundAmounts
            {...(correctedReturn
              ? {
                  refund: toRupees(toPaisa(savedReturn.refund_amount) - toPaisa(correctedReturn.refund ?? 0)),
                  kept: 0,
                }
              : { refund: savedReturn.refund_amount, kept: savedReturn.kept_amount })}
          />
          <span className="number block">{savedReturn.no}</span>
          {unitId && (
            <span className="block">{pick(isMarkedFaulty ? 'ret.cond.damaged' : 'counter.backInStock')}</span>
          )}
        </>
      }
    >
      {partyId && (
        <Button full text="ret.sellAnother" onClick={() => navigate(`/sale/new?party=${partyId}`)} />
      )}
      {isReturnedForFault && unitId && (
        <Button {...buttonProps} text="ret.markFaulty" onClick={() => navigate(`/stock/${unitId}`)} />
      )}
      <Button {...buttonProps} text="counter.newReturn" onClick={onNewReturn} />
      <div className="grid grid-cols-2 gap-2">
        <Button {...buttonProps} variant="ghost" text="ret.seeAll" onClick={() => navigate('/returns')} />
        <Button {...buttonProps} variant="ghost" text="nav.home" onClick={() => navigate('/')} />
      </div>
    </DonePanel>
  )
}
