import { useNavigate } from 'react-router'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { formatMoney, formatNumber } from '../../foundation/format/index.ts'
import { Button, balanceTone, DonePanel } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PrintBill } from '../bills/PrintBill.tsx'

export function SaleDone({ sale, onAnother }: { sale: SavedSale; onAnother: () => void }) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const balance = sale.party_balance_after
  return (
    <DonePanel
      title="sale.created"
      figure={formatMoney(sale.total)}
      note={
        <>
          <span className="number">{sale.no}</span>
          {balance !== 0 && (
            <span className="block">
              {pick('party.balance')}{' '}
              <b className={`number ${balanceTone(balance)}`}>{formatNumber(balance)}</b>
            </span>
          )}
        </>
      }
    >
      <PrintBill id={sale.id} no={sale.no} autoFocus />
      <div className="grid grid-cols-2 gap-2">
        <Button type="button" variant="ghost" text="counter.newSale" onClick={onAnother} />
        <Button
          type="button"
          variant="secondary"
          text="sale.viewSale"
          onClick={() => navigate(`/sales/${sale.id}`)}
        />
      </div>
    </DonePanel>
  )
}
