import { useNavigate } from 'react-router'
import { isTaxOnTop } from '../../../contract/trade/sale-totals.ts'
import type { Sale, SaleLine } from '../../../contract/trade/sales.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { Badge, CardList, KeyValueRow, ListRow, MoneyAmount } from '../../foundation/kit/index.ts'
import { buildTextKey, translator, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { CoveredAmountNotice } from '../../parties/payments/CoveredAmountNotice.tsx'

export const lineName = (line: SaleLine) => line.device_label ?? line.description ?? ''

const boxItemsInUrdu = (kinds: string[]) =>
  kinds.map((kind) => translator.lookup(buildTextKey('stock.acc.', kind), 'ur')).join('، ')

export const SaleLines = ({ lines }: { lines: SaleLine[] }) => (
  <CardList>
    {lines.map((line) => (
      <SaleLineRow key={line.id} line={line} />
    ))}
  </CardList>
)

function SaleLineRow({ line }: { line: SaleLine }) {
  const navigate = useNavigate()
  const { ur, dir } = useUiLanguage()
  const { device_id, qty, warranty_days: warrantyDays, accessories_given: givenBoxItems } = line
  const owedBoxItems = line.accessories_pending.map(({ kind }) => kind)
  return (
    <ListRow
      wrap
      voided={line.returned_at !== null}
      title={lineName(line)}
      sub={
        <span dir={dir} className="flex flex-wrap items-center gap-1.5">
          {line.imei1 && <span className="number">{line.imei1}</span>}
          {qty > 1 && <span className="number">× {qty}</span>}
          {givenBoxItems.length > 0 && (
            <Badge tone="ok" text={{ en: givenBoxItems.join(', '), ur: boxItemsInUrdu(givenBoxItems) }} />
          )}
          {owedBoxItems.length > 0 && (
            <Badge
              tone="warn"
              text={withValues('sale.itemsOwed', {
                items: ur ? boxItemsInUrdu(owedBoxItems) : owedBoxItems.join(', '),
              })}
            />
          )}
          {warrantyDays > 0 && <Badge text={withValues('sale.daysOfWarranty', { n: warrantyDays })} />}
        </span>
      }
      right={
        <span className="flex flex-col items-end">
          <MoneyAmount value={line.line_total} tone="ink" />
          {line.profit !== null && <LineProfit profit={line.profit} />}
        </span>
      }
      onClick={device_id ? () => navigate(`/stock/${device_id}`) : undefined}
    />
  )
}

const LineProfit = ({ profit }: { profit: number }) => (
  <span className={`number text-xs font-semibold ${profit < 0 ? 'text-payable' : 'text-emerald-deep'}`}>
    {profit < 0 ? formatMoney(profit) : `+${formatMoney(profit)}`}
  </span>
)

export function SaleTotals({ sale }: { sale: Sale }) {
  const { discount, tax_amount: tax, returned_total: returnedTotal, profit } = sale
  const hasTaxOnTop = isTaxOnTop({ ...sale, tax })
  const renderAmount = (value: number) => <MoneyAmount value={value} tone="ink" size="sm" />
  return (
    <div data-testid="sale-sums" className="card px-4 py-2">
      <KeyValueRow k="common.total" help="sale.subtotal" v={renderAmount(sale.subtotal)} />
      {discount > 0 && <KeyValueRow k="common.discount" help="common.discount" v={renderAmount(-discount)} />}
      {tax > 0 && hasTaxOnTop && <KeyValueRow k="settings.tax" help="common.tax" v={renderAmount(tax)} />}
      <KeyValueRow
        k="common.total"
        help="sale.total"
        v={<MoneyAmount value={sale.total} tone="ink" size="lg" />}
      />
      {tax > 0 && !hasTaxOnTop && <KeyValueRow k="saleTax.incl" help="common.tax" v={renderAmount(tax)} />}
      <KeyValueRow k="inst.paidSoFar" help="sale.paidSoFar" v={renderAmount(sale.paid)} />
      {returnedTotal > 0 && (
        <KeyValueRow k="sale.return" help="sale.returnedTotal" v={renderAmount(-returnedTotal)} />
      )}
      <div className="mt-1 border-t border-line pt-1">
        <KeyValueRow
          k="common.due"
          help="common.remaining"
          v={<MoneyAmount value={sale.balance_due} size={sale.balance_due ? 'lg' : 'md'} />}
        />
        <CoveredAmountNotice direction="in" unpaid={sale.balance_due} coveredAmount={sale.held} />
        {profit !== null && (
          <KeyValueRow k="dashboard.profit" help="sale.billProfit" v={renderAmount(profit)} />
        )}
      </div>
    </div>
  )
}
