import { subtractRupees, sumOf } from '../../../contract/money.ts'
import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { repairAmount, repairStage } from '../../../contract/repairs/values.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { KeyValueRow, Notice, Section, Text } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import type { TextKey } from '../../texts/index.ts'
import { WholeNumber } from '../record.tsx'

/** Returns what the customer still has to pay, after subtracting his advance and other free money. */
export const unpaidAmount = ({ advance, khata: khataCredit }: RepairJob, billAmount: number) =>
  subtractRupees(billAmount, advance + Math.max(0, khataCredit))

export function BillCard({ repair }: { repair: RepairJob }) {
  const billOrEstimate = repairAmount(repair)
  return (
    <Section title="repair.bill" help="repair.bill">
      <div data-testid="repair-bill" className="card px-4 py-2">
        {repair.parts.map(({ description, qty, unit_price }, index) => (
          <KeyValueRow
            key={index}
            k={{ en: qty > 1 ? `${description} × ${qty}` : description }}
            v={<WholeNumber value={qty * unit_price} />}
          />
        ))}
        <KeyValueRow
          k="counter.labourCharge"
          help="repair.labour"
          v={<WholeNumber value={repair.labour} />}
        />
        <TotalAndAdvance
          repair={repair}
          total={billOrEstimate}
          label={billOrEstimate > repair.total ? 'counter.estimateCost' : 'common.total'}
        />
        <UncostedAmountNote repair={repair} />
        {/* Nobody pays for the repair of the shop's own phone. */}
        {repair.party_id !== null &&
          (repairStage(repair.status) === 'given' ? (
            <>
              <KeyValueRow
                k={repair.advance > 0 ? 'repair.paidWithAdvance' : 'inst.paidSoFar'}
                help="repair.paid"
                v={<WholeNumber value={repair.paid} />}
              />
              {Boolean(repair.warranty_days) && (
                <KeyValueRow
                  k="acc.warranty"
                  help="warranty"
                  v={<WholeNumber value={repair.warranty_days!} />}
                />
              )}
            </>
          ) : (
            <AmountToCollect amount={unpaidAmount(repair, billOrEstimate)} />
          ))}
      </div>
    </Section>
  )
}

interface TotalProps {
  repair: RepairJob
  total: number
  label?: TextKey
}

export const TotalAndAdvance = ({
  repair: { advance, khata: khataCredit },
  total,
  label = 'common.total',
}: TotalProps) => (
  <>
    <KeyValueRow
      k={label}
      help={label === 'common.total' ? 'repair.total' : 'repair.estimate'}
      v={<WholeNumber isEmphasized value={total} />}
    />
    {advance > 0 && (
      <KeyValueRow
        k="counter.advanceTaken"
        help="repair.advance"
        v={<WholeNumber isDeducted value={advance} />}
      />
    )}
    {khataCredit > 0 && total > 0 && (
      <KeyValueRow k="repair.onKhata" v={<WholeNumber isDeducted value={khataCredit} />} />
    )}
  </>
)

interface UncostedAmountProps {
  repair: Pick<RepairJob, 'party_id' | 'parts' | 'labour'>
}

/**
 * Shows how much of the bill isn't added to the cost of the shop's own phone: the work charge, and the price of spare parts that
 * didn't come from stock.
 */
export function UncostedAmountNote({ repair: { party_id, parts, labour } }: UncostedAmountProps) {
  const partsNotFromStock = parts.filter((part) => !part.accessory_id)
  const uncostedAmount = sumOf(partsNotFromStock, ({ qty, unit_price }) => qty * unit_price) + labour
  if (party_id !== null || !uncostedAmount) return null
  return (
    <Text text={withValues('repair.noCost', { n: formatMoney(uncostedAmount) })} size="sm" tone="muted" />
  )
}

export const AmountToCollect = ({ amount }: { amount: number }) => (
  <KeyValueRow k="counter.leftToTake" help="repair.left" v={<WholeNumber isEmphasized value={amount} />} />
)

interface OverpaidProps {
  /** The customer's money. `khata`: negative if he owes the shop money, as in `RepairJob`. */
  repair: Pick<RepairJob, 'advance' | 'khata'>
  paid?: number
  total: number
}

/**
 * Says what happens to the money that the customer has paid above the total: it first pays his debts (a negative `khataCredit`),
 * and the shop owes him the rest.
 */
export function OverpaidNotices({ repair: { advance, khata: khataCredit }, paid = 0, total }: OverpaidProps) {
  const owedToCustomer = subtractRupees(advance + khataCredit + paid, total)
  const paidKhataDebt = subtractRupees(subtractRupees(advance + paid, total), owedToCustomer)
  return (
    <>
      {paidKhataDebt >= 1 && (
        <Notice title={withValues('repair.takenOffKhata', { n: formatMoney(paidKhataDebt) })} />
      )}
      {owedToCustomer >= 1 && <Notice title={owedToCustomerText(owedToCustomer)} />}
    </>
  )
}

export const owedToCustomerText = (amount: number) =>
  withValues('repair.owedToCustomer', { n: formatMoney(amount) })
