import { useRef, useState } from 'react'
import { useDevicesQuery, useSalesQuery } from '../../../foundation/connection/reads.ts'
import { useTradeLines } from '../../../foundation/connection/session.ts'
import { formatDate, formatWhole } from '../../../foundation/format/index.ts'
import {
  CardList,
  Column,
  Columns,
  EmptyNote,
  Facts,
  ListRow,
  LoadState,
  SearchBox,
  Section,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { beep, lookupBarcode, useBarcodeScan } from '../../../foundation/scan/index.ts'
import { jobTo } from '../../../foundation/shell/jobs.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { DeviceRow } from '../../../stock/list/DeviceRow.tsx'

interface Props {
  onUnit: (id: string) => void
  onBill: (id: string) => void
}

/** By the sold phone, scanned or searched for, or among the latest sales. */
export function FindBill({ onUnit, onBill }: Props) {
  const { pick } = useUiLanguage()
  const [q, setQ] = useState('')
  const sold = useDevicesQuery({ status: 'sold', limit: 30, ...(q && { q }) })
  const sales = useSalesQuery()
  const { devices } = useTradeLines()
  // A shop of accessories alone has sold units only where it had phones.
  const seeksUnits = devices || q || sold.error || sold.data?.length
  const recent = sales.rows?.filter(({ status }) => status !== 'void' && status !== 'returned').slice(0, 15)

  // A slow scan must not overtake what was scanned or tapped after it.
  const choices = useRef(0)
  const choose = (open: (id: string) => void, id: string) => {
    choices.current++
    open(id)
  }
  useBarcodeScan(async (code) => {
    const mine = ++choices.current
    const unit = (await lookupBarcode(code).catch(() => null))?.device
    if (mine !== choices.current) return
    beep(unit ? 'ok' : 'error')
    setQ(unit ? '' : code)
    if (unit) onUnit(unit.id)
  })
  const only = q && sold.data?.length === 1 && !sold.isPlaceholderData ? sold.data[0] : undefined
  return (
    <Columns>
      {seeksUnits && (
        <Column>
          <SearchBox
            scan
            placeholder="counter.searchSold"
            help="sale.returnSearch"
            value={q}
            onChange={setQ}
            onTake={() => only && choose(onUnit, only.id)}
          />
          {/* On a phone thirty units would push the sales out of reach. */}
          <div className={q ? '' : 'max-h-[45vh] overflow-y-auto rounded-card @3xl:max-h-none'}>
            {!sold.data ? (
              <LoadState error={sold.error} retry={sold.refetch} />
            ) : sold.data.length ? (
              <CardList>
                {sold.data.map((unit) => (
                  <DeviceRow key={unit.id} d={unit} onClick={() => choose(onUnit, unit.id)} />
                ))}
              </CardList>
            ) : (
              q && <EmptyNote text="common.nothingFound" />
            )}
          </div>
        </Column>
      )}
      <Column>
        <Section title="counter.orPickSale" help="sale.recentSales">
          <VirtualRows
            rows={recent}
            error={sales.error}
            retry={sales.retry}
            keyOf={(sale) => sale.id}
            empty="common.nothingFound"
            way={jobTo('sell')}
          >
            {(sale) => (
              <ListRow
                title={sale.lines.map((line) => line.device_label ?? line.description).join(', ')}
                sub={
                  <Facts>
                    {sale.party_name ?? pick('counter.walkIn')}
                    <span className="number">{formatDate(sale.date)}</span>
                  </Facts>
                }
                right={<span className="number font-bold">{formatWhole(sale.total)}</span>}
                onClick={() => choose(onBill, sale.id)}
              />
            )}
          </VirtualRows>
        </Section>
      </Column>
    </Columns>
  )
}
