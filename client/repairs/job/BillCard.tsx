import { remainingRupees, sumOf } from '../../../contract/money.ts'
import type { RepairJob } from '../../../contract/repairs/jobs.ts'
import { amountOfJob, stageOf } from '../../../contract/repairs/values.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { KeyValueRow, Section, Text } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import type { TextKey } from '../../texts/index.ts'
import { WholeNumber } from '../record.tsx'

/** Returns what the customer still has to pay, after subtracting his advance and other free money. */
export const leftOf = ({ advance, khata }: RepairJob, amount: number) =>
  remainingRupees(amount, advance + Math.max(0, khata))

export function BillCard({ job }: { job: RepairJob }) {
  const amount = amountOfJob(job)
  return (
    <Section title="repair.bill" help="repair.bill">
      <div data-testid="repair-bill" className="card px-4 py-2">
        {job.parts.map(({ description, qty, unit_price }, at) => (
          <KeyValueRow
            key={at}
            k={{ en: qty > 1 ? `${description} × ${qty}` : description }}
            v={<WholeNumber value={qty * unit_price} />}
          />
        ))}
        <KeyValueRow k="counter.labourCharge" help="repair.labour" v={<WholeNumber value={job.labour} />} />
        <TotalAndAdvance
          job={job}
          total={amount}
          label={amount > job.total ? 'counter.estimateCost' : 'common.total'}
        />
        <NoCost of={job} />
        {/* Nobody pays for the repair of the shop's own phone. */}
        {job.party_id !== null &&
          (stageOf(job.status) === 'given' ? (
            <>
              <KeyValueRow
                k={job.advance > 0 ? 'repair.paidWithAdvance' : 'inst.paidSoFar'}
                help="repair.paid"
                v={<WholeNumber value={job.paid} />}
              />
              {Boolean(job.warranty_days) && (
                <KeyValueRow
                  k="acc.warranty"
                  help="warranty"
                  v={<WholeNumber value={job.warranty_days!} />}
                />
              )}
            </>
          ) : (
            <LeftToTake amount={leftOf(job, amount)} />
          ))}
      </div>
    </Section>
  )
}

interface TotalProps {
  job: RepairJob
  total: number
  label?: TextKey
}

export const TotalAndAdvance = ({ job: { advance, khata }, total, label = 'common.total' }: TotalProps) => (
  <>
    <KeyValueRow
      k={label}
      help={label === 'common.total' ? 'repair.total' : 'repair.estimate'}
      v={<WholeNumber strong value={total} />}
    />
    {advance > 0 && (
      <KeyValueRow k="counter.advanceTaken" help="repair.advance" v={<WholeNumber minus value={advance} />} />
    )}
    {khata > 0 && total > 0 && <KeyValueRow k="repair.onKhata" v={<WholeNumber minus value={khata} />} />}
  </>
)

interface NoCostProps {
  of: Pick<RepairJob, 'party_id' | 'parts' | 'labour'>
}

/**
 * Shows which part of the bill isn't added to the cost of the shop's own phone: the work charge, and parts that didn't come from
 * stock.
 */
export function NoCost({ of: { party_id, parts, labour } }: NoCostProps) {
  const typed = parts.filter((part) => !part.accessory_id)
  const amount = sumOf(typed, ({ qty, unit_price }) => qty * unit_price) + labour
  if (party_id !== null || !amount) return null
  return <Text text={withValues('repair.noCost', { n: formatMoney(amount) })} size="sm" tone="muted" />
}

export const LeftToTake = ({ amount }: { amount: number }) => (
  <KeyValueRow k="counter.leftToTake" help="repair.left" v={<WholeNumber strong value={amount} />} />
)

export const owedToCustomer = (amount: number) =>
  withValues('repair.owedToCustomer', { n: formatMoney(amount) })
