import { ExportButtons, usePrinting } from '../../../foundation/documents/index.ts'
import { Column, Columns, ErrorNote, LoadState, Notice, Section } from '../../../foundation/kit/index.ts'
import { UnitDealCard } from './UnitDealCard.tsx'
import { UnitTimelineRow } from './UnitTimelineRow.tsx'
import { receiptPath, useUnitMoneyQuery } from './unitMoney.ts'

/** Shows for how much a unit was bought and sold, what is still owed on it, and its history. */
export function UnitMoneyPanel({ deviceId }: { deviceId: string }) {
  const { data, error, refetch } = useUnitMoneyQuery(deviceId)
  const print = usePrinting()
  if (!data) return <LoadState error={error} retry={refetch} />
  const { summary, purchase, sale, timeline } = data
  const printReceipt = (paymentId: string) => print.start(receiptPath(paymentId))
  return (
    <Columns>
      <Column>
        <Section title="unit.dealTitle" help="stock.unit.title">
          {purchase && <UnitDealCard deal={purchase} deviceId={deviceId} onPrint={printReceipt} />}
          {!purchase && summary.source === 'opening_stock' && (
            <Notice tone="stock" title="unit.openingStock" help="opening" />
          )}
          {!purchase && summary.source === 'branch' && (
            <Notice tone="stock" title="unit.fromBranch" help="transfer.page" />
          )}
          {sale && <UnitDealCard deal={sale} deviceId={deviceId} onPrint={printReceipt} />}
        </Section>
        <ErrorNote error={print.error} />
      </Column>
      <Column>
        <Section
          title="stock.history"
          help="stock.history"
          right={
            <ExportButtons
              compact
              path={`/api/v1/exports/devices/${deviceId}/history`}
              name={`history-${deviceId.slice(0, 8)}`}
            />
          }
        >
          <ol className="card divide-y divide-line overflow-hidden">
            {timeline
              .map((entry, index) => <UnitTimelineRow key={index} entry={entry} onPrint={printReceipt} />)
              .reverse()}
          </ol>
        </Section>
      </Column>
    </Columns>
  )
}
