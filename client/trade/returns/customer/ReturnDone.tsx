import { useNavigate } from 'react-router'
import { toPaisa, toRupees } from '../../../../contract/money.ts'
import type { ReturnRecord, SavedReturn } from '../../../../contract/trade/returns.ts'
import { Button, DonePanel } from '../../../foundation/kit/index.ts'
import { nonPhoneText } from '../../../foundation/text/otherGoods.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { RefundAmounts } from '../pieces.tsx'

export interface DoneReturn {
  saved: SavedReturn
  /** The return that this one replaces. Its money was paid out already. */
  corrected?: ReturnRecord | undefined
  partyId: string | undefined
  /** The first returned unit. */
  unitId: string | null | undefined
  hasFault: boolean
  /** The returned unit now has the status "faulty", and not "in stock". */
  isFaulty: boolean
}

export function ReturnDone({
  saved,
  corrected,
  partyId,
  unitId,
  hasFault,
  isFaulty,
  onAnother,
}: DoneReturn & { onAnother: () => void }) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const lesser = { full: true, size: 'md', variant: 'secondary' } as const
  return (
    <DonePanel
      title="counter.returnDone"
      note={
        <>
          <RefundAmounts
            {...(corrected
              ? { refund: toRupees(toPaisa(saved.refund_amount) - toPaisa(corrected.refund ?? 0)), kept: 0 }
              : { refund: saved.refund_amount, kept: saved.kept_amount })}
          />
          <span className="number block">{saved.no}</span>
          {unitId && (
            <span className="block">{pick(isFaulty ? 'ret.cond.damaged' : 'counter.backInStock')}</span>
          )}
        </>
      }
    >
      {partyId && (
        <Button
          full
          text={unitId ? 'ret.sellAnother' : nonPhoneText('ret.sellAnother')}
          onClick={() => navigate(`/sale/new?party=${partyId}`)}
        />
      )}
      {hasFault && unitId && (
        <Button {...lesser} text="ret.markFaulty" onClick={() => navigate(`/stock/${unitId}`)} />
      )}
      <Button {...lesser} text="counter.newReturn" onClick={onAnother} />
      <div className="grid grid-cols-2 gap-2">
        <Button {...lesser} variant="ghost" text="ret.seeAll" onClick={() => navigate('/returns')} />
        <Button {...lesser} variant="ghost" text="nav.home" onClick={() => navigate('/')} />
      </div>
    </DonePanel>
  )
}
