import { useNavigate } from 'react-router'
import { remainingRupees } from '../../../contract/money.ts'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { usePartyQuery } from '../../foundation/connection/reads.ts'
import { formatMoney, formatNumber } from '../../foundation/format/index.ts'
import { BottomBar, Button, balanceTone, DonePanel, Figure } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { NamedParty } from '../../parties/partyFacts.tsx'
import { PrintBill } from '../bills/PrintBill.tsx'
import { cashGivenBackOn } from './edit.ts'

interface Props {
  sale: SavedSale
  /** After an edit: the change that the customer already got with the old bill. */
  gaveBack: number
  onAnother: () => void
}

export function SaleDone({ sale, gaveBack, onAnother }: Props) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const party = usePartyQuery(sale.party_id).data
  const balance = sale.party_balance_after
  const change = remainingRupees(cashGivenBackOn(sale), gaveBack)
  return (
    <DonePanel
      title="sale.created"
      figure={formatMoney(remainingRupees(sale.total, sale.returned_total))}
      note={
        <>
          {party && <NamedParty party={party} />}
          <span className="number">{sale.no}</span>
          {balance !== 0 && (
            <span className="block">
              {pick('party.balance')}{' '}
              <b className={`number ${balanceTone(balance)}`}>{formatNumber(balance)}</b>
              {` · ${pick(balance > 0 ? 'party.receivable' : 'party.payable')}`}
            </span>
          )}
        </>
      }
    >
      {change > 0 && (
        <Figure main tone="gold" label="sale.change" value={formatMoney(change)} testid="change-back" />
      )}
      <PrintBill id={sale.id} no={sale.no} autoFocus />
      <BottomBar>
        <Button type="button" full variant="ghost" text="counter.newSale" onClick={onAnother} />
        <Button
          type="button"
          full
          variant="secondary"
          text="sale.viewSale"
          onClick={() => navigate(`/sales/${sale.id}`)}
        />
      </BottomBar>
    </DonePanel>
  )
}
