import { useRef, useState } from 'react'
import type { SoldGoods } from '../../../../contract/trade/returns.ts'
import { maxSoldResults } from '../../../../contract/trade/values.ts'
import { usePaginatedList } from '../../../foundation/connection/paginatedLists.ts'
import { queryString, useShopQuery } from '../../../foundation/connection/queries.ts'
import { useTradeLines } from '../../../foundation/connection/session.ts'
import { useDebouncedText } from '../../../foundation/debouncedText.ts'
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
  Text,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { useOnlyMatch } from '../../../foundation/onlyMatch.ts'
import { beep, codeNotFoundText, lookupBarcode, useBarcodeScan } from '../../../foundation/scan/index.ts'
import { emptyListAction } from '../../../foundation/shell/jobs.ts'
import { withValues } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'

interface Props {
  onUnit: (id: string) => void
  onBill: (id: string) => void
}

/** Finds the bill by its sold phone, by a scan or a search, or among the latest sales. */
export function FindBill({ onUnit, onBill }: Props) {
  const { pick } = useUiLanguage()
  const [typed, setTyped] = useState('')
  /** The last scanned code that can't be returned here, and the name of the branch to which it belongs. */
  const [missed, setMissed] = useState<{ code: string; branch: string | undefined }>()
  const q = useDebouncedText(typed.trim())
  const sold = useShopQuery(`/api/v1/returns/sold${queryString({ q })}`, {
    search: q !== '',
  })
  const sales = usePaginatedList('/api/v1/sales')
  const { devices } = useTradeLines()
  // A shop that sells only accessories now may have sold phones in the past.
  const seeksUnits = devices || typed || sold.error || sold.data?.length
  const recent = sales.rows?.filter(({ status }) => status !== 'void' && status !== 'returned').slice(0, 15)

  // Counts scans and taps. If the user has chosen something else in the meantime, the answer to a scan is ignored.
  const choices = useRef(0)
  const choose = (open: (id: string) => void, id: string) => {
    choices.current++
    open(id)
  }
  const take = ({ device_id, bill_id }: SoldGoods) =>
    device_id ? choose(onUnit, device_id) : choose(onBill, bill_id)
  // Accept a scan of the returned phone, or of the receipt.
  useBarcodeScan(async (code) => {
    const mine = ++choices.current
    const {
      device: unit,
      sale,
      sellable,
      in_branch,
    } = (await lookupBarcode(code).catch(() => undefined)) ?? {}
    if (mine !== choices.current) return
    // A phone that is in stock can't be returned. Search for its code, so that the user sees that it wasn't sold.
    const device = !sellable && unit
    beep(device || sale ? 'ok' : 'error')
    setTyped(device || sale ? '' : code)
    setMissed({ code, branch: in_branch })
    if (device) onUnit(device.id)
    else if (sale) onBill(sale.id)
  })
  const takeOnly = useOnlyMatch({
    typed,
    rows: sold.data,
    isSettled: q === typed.trim() && !sold.isPlaceholderData,
    onTake: take,
  })
  return (
    <Columns>
      {seeksUnits && (
        <Column>
          <SearchBox
            scan
            placeholder="counter.searchSold"
            help="sale.returnSearch"
            value={typed}
            onChange={setTyped}
            onTake={takeOnly}
          />
          {/* Limit the height, or thirty units would push the sales off a phone's screen. */}
          <div className={typed ? '' : 'max-h-[45vh] overflow-y-auto rounded-card @3xl:max-h-none'}>
            {!sold.data ? (
              <LoadState error={sold.error} retry={sold.refetch} />
            ) : sold.data.length ? (
              <CardList>
                {sold.data.map((goods) => (
                  <SoldRow key={goods.device_id ?? goods.bill_id} goods={goods} onClick={() => take(goods)} />
                ))}
              </CardList>
            ) : (
              q && (
                <EmptyNote
                  text={
                    missed?.branch && missed.code === typed
                      ? codeNotFoundText(missed.branch)
                      : 'common.nothingFound'
                  }
                />
              )
            )}
          </div>
          {q && sold.data?.length === maxSoldResults && (
            <Text text={withValues('ret.newestOnly', { n: maxSoldResults })} size="sm" tone="muted" />
          )}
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
            emptyAction={emptyListAction('sell')}
          >
            {(sale) => (
              <ListRow
                title={sale.lines.map((line) => line.device_label ?? line.description).join(', ')}
                sub={
                  <Facts>
                    {sale.party_name ?? pick('counter.walkIn')}
                    {sale.party_known_by && <bdi>{sale.party_known_by}</bdi>}
                    <span className="number">{formatDate(sale.date)}</span>
                    <span className="number">{sale.no}</span>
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

/** Shows the buyer and the date, to tell identical phones apart. */
function SoldRow({ goods, onClick }: { goods: SoldGoods; onClick: () => void }) {
  const { pick } = useUiLanguage()
  const { title, imei, party_name, party_known_by, date, no, total } = goods
  return (
    <ListRow
      wrap
      title={title}
      sub={
        <Facts>
          {imei && <span className="number">{imei}</span>}
          {party_name ?? pick('counter.walkIn')}
          {party_known_by && <bdi>{party_known_by}</bdi>}
          <span className="number whitespace-nowrap">{formatDate(date)}</span>
          <span className="number whitespace-nowrap">{no}</span>
        </Facts>
      }
      right={<span className="number font-bold">{formatWhole(total)}</span>}
      onClick={onClick}
    />
  )
}
