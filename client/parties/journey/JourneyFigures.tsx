import type { PartyJourney } from '../../../contract/reports/parties.ts'
import { useShouldShowPhoneCount } from '../../foundation/connection/session.ts'
import { formatReportMoney, formatWhole } from '../../foundation/format/index.ts'
import { DotSeparated, Figure, Figures } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

export function JourneyFigures({ journey, isPast }: { journey: PartyJourney; isPast: boolean }) {
  const { pick } = useUiLanguage()
  const { sold, bought, money, returns, balance_as_of: balance } = journey
  const renderBillsNote = (count: number, value?: number) => (
    <DotSeparated>
      {`${formatWhole(count)} ${pick('audit.bills', count)}`}
      {value !== undefined && <span className="number whitespace-nowrap">{formatReportMoney(value)}</span>}
    </DotSeparated>
  )
  const renderPaymentTimes = (atCounter: number, paidLater: number) => (
    <DotSeparated>
      {`${pick('audit.journey.atCounter')} ${formatWhole(atCounter)}`}
      {`${pick('audit.journey.later')} ${formatWhole(paidLater)}`}
    </DotSeparated>
  )
  const showsPhones = useShouldShowPhoneCount()(sold.phones, bought.phones)
  const balanceNote = balance > 0 ? 'audit.udhaar.theyOwe' : 'audit.udhaar.weOweShort'
  return (
    <Figures>
      {showsPhones ? (
        <>
          <Figure
            label="audit.journey.soldTo"
            help="party.j.soldTo"
            value={formatWhole(sold.phones)}
            note={renderBillsNote(sold.bills, sold.value)}
          />
          <Figure
            label="audit.journey.boughtFrom"
            help="party.j.boughtFrom"
            value={formatWhole(bought.phones)}
            note={renderBillsNote(bought.bills, bought.value)}
          />
        </>
      ) : (
        <>
          <Figure
            label="audit.journey.soldToThem"
            value={formatReportMoney(sold.value)}
            note={renderBillsNote(sold.bills)}
          />
          <Figure
            label="audit.journey.boughtFromThem"
            value={formatReportMoney(bought.value)}
            note={renderBillsNote(bought.bills)}
          />
        </>
      )}
      <Figure
        label="audit.journey.received"
        help="party.j.received"
        value={formatReportMoney(money.received_total)}
        note={renderPaymentTimes(money.received_at_counter, money.received_later)}
      />
      <Figure
        label="audit.journey.paid"
        help="party.j.paid"
        value={formatReportMoney(money.paid_total)}
        note={
          money.paid_at_counter !== undefined && renderPaymentTimes(money.paid_at_counter, money.paid_later)
        }
      />
      <Figure
        label="audit.journey.profitOnSales"
        help="party.j.profitOnSales"
        value={formatReportMoney(sold.profit)}
      />
      {bought.phones > 0 && (
        <Figure
          label="audit.journey.profitOnSourced"
          help="party.j.profitOnSourced"
          value={formatReportMoney(bought.sourced_profit)}
          note={`${formatWhole(bought.sourced_sold)} ${pick('audit.journey.sourcedSold')}`}
        />
      )}
      <Figure
        label="audit.journey.returns"
        help="party.j.returns"
        value={formatWhole(returns.sale.count + returns.purchase.count)}
        note={
          <DotSeparated>
            <span className="number">{formatReportMoney(returns.sale.amount + returns.purchase.amount)}</span>
            {`${pick('audit.journey.refunded')} ${formatWhole(money.refunded_to_them)}`}
          </DotSeparated>
        }
      />
      <Figure
        label={isPast ? 'audit.journey.balanceAsOf' : 'audit.journey.balance'}
        help="party.j.balance"
        value={formatReportMoney(Math.abs(balance))}
        note={pick(balance ? balanceNote : 'audit.journey.settled')}
        tone={balance > 0 ? 'khata' : balance < 0 ? 'expense' : undefined}
      />
    </Figures>
  )
}
