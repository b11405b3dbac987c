/*
 * Draws up to four cards from one audit answer: cash and bank, phone stock, receivables and
 * payables. `Balances` chooses the breakdown lines of each card and hands the four balances to
 * `AuditBalanceCard`, which chooses the headline and lists the other times below it. Both read
 * `asOf` from the same period state, so the headline and the account or stock lines below it speak
 * of the same moment.
 */
import { HandCoins, Landmark, Send } from 'lucide-react'
import type { ComponentProps } from 'react'
import type { AuditOverview } from '../../../../contract/reports/audit-overview.ts'
import { useIsOwnerOrManager, useShouldShowPhoneCount } from '../../../foundation/connection/session.ts'
import { Badge, DeviceIcon, DotSeparated, Section } from '../../../foundation/kit/index.ts'
import { nameOf, type TextValue } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditFigureTile,
  formatReportMoney,
  LabelledNumber,
  NumberWithNoun,
  useAuditPeriodState,
} from '../frame/index.ts'

/** Shows the money, the stock and the khatas at the start and end of the period, or on the chosen day. */
export function Balances({ audit: { money, stock, debt } }: { audit: AuditOverview }) {
  const mayManage = useIsOwnerOrManager()
  const { asOf } = useAuditPeriodState().period
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  // The key for reading accounts and stock at the moment shown. With `asOf` set, an account line
  // shows `account.as_of`, otherwise `account.closing`. It must follow the same test as
  // `mainBalance` in `AuditBalanceCard`, or the lines wouldn't belong to the headline above them.
  const balanceField = asOf ? 'as_of' : 'closing'
  // Each moment of the stock is an object with a count and values, but the card takes plain
  // numbers, so the counts are pulled out below. `shouldShowPhoneCount` gets all four counts, not
  // just the one in the headline. The cost line tests with `!= null`, so a cost of 0 still shows.
  const { opening, closing, as_of, current } = stock
  return (
    <Section title={asOf ? 'audit.balancesAsOf' : 'audit.balances'} help="audit.overview.balances">
      <div className="grid grid-cols-1 gap-2.5 wide:grid-cols-2">
        <AuditBalanceCard
          label="audit.cashBank"
          help="audit.overview.cashBank"
          tone="sell"
          icon={<Landmark />}
          to="/more/cash"
          balances={money}
        >
          {money.accounts.map((account) => (
            <LabelledNumber
              key={account.cash_account_id}
              label={nameOf(account)}
              value={account[balanceField]}
            />
          ))}
        </AuditBalanceCard>
        {shouldShowPhoneCount(opening.count, closing.count, as_of.count, current.count) && (
          <AuditBalanceCard
            label="audit.stock"
            help="audit.overview.stock"
            tone="stock"
            icon={<DeviceIcon />}
            to="/stock/summary"
            unit="audit.phones"
            balances={{
              opening: opening.count,
              closing: closing.count,
              as_of: as_of.count,
              current: current.count,
            }}
          >
            {mayManage && current.cost_value != null && (
              <LabelledNumber label="audit.atCost" value={stock[balanceField].cost_value} />
            )}
            <LabelledNumber label="audit.atAsking" value={stock[balanceField].asking_value} />
          </AuditBalanceCard>
        )}
        <AuditBalanceCard
          label="audit.receivable"
          help="audit.overview.receivable"
          tone="receivable"
          icon={<HandCoins />}
          to="/khata?f=get"
          balances={debt.receivable}
        >
          <LabelledNumber label="audit.receivedInPeriod" value={debt.received_in_period} />
          <NumberWithNoun value={debt.receivable.parties} label="audit.people" />
        </AuditBalanceCard>
        <AuditBalanceCard
          label="audit.payable"
          help="audit.overview.payable"
          tone="payable"
          icon={<Send />}
          to="/khata?f=give"
          balances={debt.payable}
        >
          <LabelledNumber label="audit.paidInPeriod" value={debt.paid_in_period} />
          <NumberWithNoun value={debt.payable.parties} label="audit.people" />
        </AuditBalanceCard>
      </div>
    </Section>
  )
}

/**
 * `value` and `unit` are left out because the card works them out itself. All other tile props
 * pass straight through.
 */
interface Props extends Omit<ComponentProps<typeof AuditFigureTile>, 'value' | 'unit'> {
  balances: Record<'opening' | 'closing' | 'as_of' | 'current', number>
  /** What is counted, if the balance isn't money. */
  unit?: TextValue
}

/** Shows a balance at different times. `unit` says what is counted, such as "phones". Without `unit`, the balance is money. */
function AuditBalanceCard({ balances, unit, children, ...tile }: Props) {
  const { pick } = useUiLanguage()
  const { asOf } = useAuditPeriodState().period
  // Say closing is 500 and the chosen day's balance is 300. With `asOf`, the headline is 300 and
  // closing gets its own small line. Without it, the headline is 500 and that line is dropped, so
  // the same number doesn't appear twice.
  const mainBalance = asOf ? balances.as_of : balances.closing
  return (
    <AuditFigureTile
      {...tile}
      value={unit ? String(mainBalance) : formatReportMoney(mainBalance)}
      unit={unit && pick(unit)}
      right={<Badge text={asOf ? 'audit.asOf' : 'audit.closing'} />}
    >
      <p>
        <DotSeparated>
          <LabelledNumber label="audit.opening" value={balances.opening} />
          {asOf && <LabelledNumber label="audit.closing" value={balances.closing} />}
          <LabelledNumber label="audit.now" value={balances.current} />
        </DotSeparated>
      </p>
      <p className="mt-1.5 border-t border-line pt-1.5">
        <DotSeparated>{children}</DotSeparated>
      </p>
    </AuditFigureTile>
  )
}
