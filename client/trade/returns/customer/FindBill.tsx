import { useRef, useState } from 'react'
import type { SoldGoods } from '../../../../contract/trade/returns.ts'
import { maxSoldResults } from '../../../../contract/trade/values.ts'
import { usePaginatedList } from '../../../foundation/connection/paginatedLists.ts'
import { queryString, useShopQuery } from '../../../foundation/connection/queries.ts'
import { useDebouncedText } from '../../../foundation/debouncedText.ts'
import { formatDate, formatWhole } from '../../../foundation/format/index.ts'
import {
  CardList,
  Column,
  Columns,
  DotSeparated,
  EmptyNote,
  ListRow,
  LoadState,
  SearchBox,
  Section,
  Text,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { beep, codeNotFoundText, lookupBarcode, useBarcodeScan } from '../../../foundation/scan/index.ts'
import { withValues } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'

interface Props {
  onPickUnit: (id: string) => void
  onPickBill: (id: string) => void
}

/** Finds the bill by its sold phone or its buyer, by a scan or a search, or among the latest sales. */
export function FindBill({ onPickUnit, onPickBill }: Props) {
  const { pick } = useUiLanguage()
  const [search, setSearch] = useState('')
  /** The last scanned code that can't be returned here, and the name of the branch to which it belongs. */
  const [missedScan, setMissedScan] = useState<{ code: string; branch: string | undefined }>()
  const q = useDebouncedText(search.trim())
  const soldQuery = useShopQuery(`/api/v1/returns/sold${queryString({ q })}`, {
    search: q !== '',
  })
  const sales = usePaginatedList('/api/v1/sales')
  const recentSales = sales.rows
    ?.filter(({ status }) => status !== 'void' && status !== 'returned')
    .slice(0, 15)

  // Counts scans and taps. If the user has chosen something else in the meantime, the answer to a scan is ignored.
  const choiceCount = useRef(0)
  const cancelScanAndOpen = (open: (id: string) => void, id: string) => {
    choiceCount.current++
    open(id)
  }
  const pickGoods = ({ device_id, bill_id }: SoldGoods) =>
    device_id ? cancelScanAndOpen(onPickUnit, device_id) : cancelScanAndOpen(onPickBill, bill_id)
  // Accept a scan of the returned phone, or of the receipt.
  useBarcodeScan(async (code) => {
    const choiceNumber = ++choiceCount.current
    const {
      device: scannedUnit,
      sale,
      sellable,
      in_branch,
    } = (await lookupBarcode(code).catch(() => undefined)) ?? {}
    if (choiceNumber !== choiceCount.current) return
    // A phone that is in stock can't be returned. Search for its code, so that the user sees that it wasn't sold. The code of an
    // item finds the latest bills with the item.
    const soldUnit = !sellable && scannedUnit
    beep(soldUnit || sale ? 'ok' : 'error')
    setSearch(soldUnit || sale ? '' : code)
    setMissedScan({ code, branch: in_branch })
    if (soldUnit) onPickUnit(soldUnit.id)
    else if (sale) onPickBill(sale.id)
  })
  return (
    <Columns>
      <Column>
        <SearchBox
          scan
          placeholder="counter.searchSold"
          help="sale.returnSearch"
          value={search}
          onChange={setSearch}
        />
        {/* Limit the height, or thirty units would push the sales off a phone's screen. */}
        <div className={search ? '' : 'max-h-[45vh] overflow-y-auto rounded-card @columns:max-h-none'}>
          {!soldQuery.data ? (
            <LoadState error={soldQuery.error} retry={soldQuery.refetch} />
          ) : soldQuery.data.length ? (
            <CardList>
              {soldQuery.data.map((goods) => (
                <SoldGoodsRow
                  key={goods.device_id ?? goods.bill_id}
                  goods={goods}
                  onClick={() => pickGoods(goods)}
                />
              ))}
            </CardList>
          ) : (
            q && (
              <EmptyNote
                text={
                  missedScan?.branch && missedScan.code === search
                    ? codeNotFoundText(missedScan.branch)
                    : 'common.nothingFound'
                }
              />
            )
          )}
        </div>
        {q && soldQuery.data?.length === maxSoldResults && (
          <Text text={withValues('ret.newestOnly', { n: maxSoldResults })} size="sm" tone="muted" />
        )}
      </Column>
      <Column>
        <Section title="counter.orPickSale" help="sale.recentSales">
          <VirtualRows
            rows={recentSales}
            error={sales.error}
            retry={sales.retry}
            keyOf={(sale) => sale.id}
            empty="common.nothingFound"
          >
            {(sale) => (
              <ListRow
                title={sale.lines.map((line) => line.device_label ?? line.description).join(', ')}
                sub={
                  <DotSeparated>
                    {sale.party_name ?? pick('counter.walkIn')}
                    {sale.party_phone_or_city && <bdi>{sale.party_phone_or_city}</bdi>}
                    <span className="number">{formatDate(sale.date)}</span>
                    <span className="number">{sale.no}</span>
                  </DotSeparated>
                }
                right={<span className="number font-bold">{formatWhole(sale.total)}</span>}
                onClick={() => cancelScanAndOpen(onPickBill, sale.id)}
              />
            )}
          </VirtualRows>
        </Section>
      </Column>
    </Columns>
  )
}

/** Shows the buyer and the date, to tell identical phones apart. */
function SoldGoodsRow({ goods, onClick }: { goods: SoldGoods; onClick: () => void }) {
  const { pick } = useUiLanguage()
  const { title, imei, party_name, party_phone_or_city, date, no, total } = goods
  return (
    <ListRow
      wrap
      title={title}
      sub={
        <DotSeparated>
          {imei && <span className="number">{imei}</span>}
          {party_name ?? pick('counter.walkIn')}
          {party_phone_or_city && <bdi>{party_phone_or_city}</bdi>}
          <span className="number whitespace-nowrap">{formatDate(date)}</span>
          <span className="number whitespace-nowrap">{no}</span>
        </DotSeparated>
      }
      right={<span className="number font-bold">{formatWhole(total)}</span>}
      onClick={onClick}
    />
  )
}
