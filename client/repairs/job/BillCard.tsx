import { subtractRupees } from '../../../contract/money.ts'
import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { repairAmount, repairStage } from '../../../contract/repairs/values.ts'
import { KeyValueRow, Section } from '../../foundation/kit/index.ts'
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
        <TotalAndAdvance repair={repair} total={billOrEstimate} />
        {/* Nobody pays for the repair of the shop's own phone. */}
        {repair.party_id !== null &&
          (repairStage(repair.status) === 'given' ? (
            <KeyValueRow k="inst.paidSoFar" help="repair.paid" v={<WholeNumber value={repair.paid} />} />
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
}

export const TotalAndAdvance = ({ repair: { advance, khata: khataCredit }, total }: TotalProps) => (
  <>
    <KeyValueRow k="common.total" help="repair.total" v={<WholeNumber isEmphasized value={total} />} />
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

export const AmountToCollect = ({ amount }: { amount: number }) => (
  <KeyValueRow k="counter.leftToTake" help="repair.left" v={<WholeNumber isEmphasized value={amount} />} />
)
