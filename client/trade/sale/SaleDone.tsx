import { useNavigate } from 'react-router'
import { subtractRupees } from '../../../contract/money.ts'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { formatMoney, formatNumber } from '../../foundation/format/index.ts'
import { Button, balanceTone, DonePanel, Figure } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PrintBill } from '../bills/PrintBill.tsx'

interface Props {
  sale: SavedSale
  changeToGive: number
  onNewSale: () => void
}

export function SaleDone({ sale, changeToGive, onNewSale }: Props) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const khataBalance = sale.party_balance_after
  return (
    <DonePanel
      title="sale.created"
      figure={formatMoney(subtractRupees(sale.total, sale.returned_total))}
      note={
        <>
          <span className="number">{sale.no}</span>
          {/* Less than a rupee is only a rounding difference of a bill with tax. */}
          {Math.abs(khataBalance) >= 1 && (
            <span className="block">
              {pick('party.balance')}{' '}
              <b className={`number ${balanceTone(khataBalance)}`}>{formatNumber(khataBalance)}</b>
            </span>
          )}
        </>
      }
    >
      {changeToGive > 0 && (
        <Figure
          isMain
          tone="gold"
          label="sale.change"
          value={formatMoney(changeToGive)}
          testid="change-back"
        />
      )}
      <PrintBill isNew id={sale.id} no={sale.no} />
      <Button type="button" full size="md" variant="secondary" text="counter.newSale" onClick={onNewSale} />
      <Button
        type="button"
        full
        variant="secondary"
        size="md"
        text="sale.viewSale"
        onClick={() => navigate(`/sales/${sale.id}`)}
      />
    </DonePanel>
  )
}
