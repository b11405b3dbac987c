/*
 * Renders two read-only cards for an item. CountCard gives the count and the price in one shared
 * tone, with the codes and the kind below. DetailsCard first prepares the values that combine
 * several fields, then collects everything in a list of rows and draws only the rows that have a
 * value. Neither card loads or changes anything; both depend on the item they are given.
 */
import type { ReactNode } from 'react'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import { formatDate, formatMoney, formatNumber } from '../../foundation/format/index.ts'
import { DotSeparated, Figure, Figures, KeyValueRow, MoneyAmount } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { piecesInRepairsText } from '../../stock/units/labels.ts'
import { LowStockBadge } from '../ItemLines.tsx'
import { availableQty, gradeLabel, itemKindLabel, unitLabel } from '../record.ts'

/** Shows the count of an item and its price. The colour shows whether the stock is sufficient, low or empty. */
export function CountCard({ item }: { item: AccessoryItem }) {
  const { pick, cls } = useUiLanguage()
  // The tone follows availableQty, but the figure shows item.qty, so the two can seem to disagree:
  // an item with qty 2 and an available quantity of 0 shows 2 in the 'payable' tone. The empty
  // case is tested first and so wins over low_stock.
  const tone = availableQty(item) <= 0 ? 'payable' : item.low_stock ? 'gold' : 'ok'
  return (
    <div className="card space-y-2.5 p-2.5">
      <Figures columns={2}>
        <Figure
          label="acc.qty"
          help="items.qty"
          tone={tone}
          value={formatNumber(item.qty)}
          note={pick(item.in_repairs > 0 ? piecesInRepairsText(item.in_repairs) : unitLabel('piece'))}
        />
        <Figure
          label="acc.price"
          help="items.price"
          tone={tone}
          value={formatMoney(item.price)}
          // An empty line, so that this figure is as high as the other one.
          note={'\u00a0'}
        />
      </Figures>
      <p className={`px-1.5 text-muted ${cls('sm')}`}>
        <DotSeparated>
          <span className="number">{item.sku}</span>
          {item.barcode !== item.sku && <span className="number">{item.barcode}</span>}
          {pick(itemKindLabel(item.category))}
          {item.brand}
          {item.grade !== 'unspecified' && pick(gradeLabel(item.grade))}
        </DotSeparated>{' '}
        <LowStockBadge item={item} />
      </p>
    </div>
  )
}

/**
 * showsCosts hides the minimum price, average cost, profit and stock value. The wholesale and
 * promotion prices are shown regardless of it.
 */
export function DetailsCard({ item, showsCosts }: { item: AccessoryItem; showsCosts: boolean }) {
  const { pick } = useUiLanguage()
  // Gives false for null and undefined, which makes the row disappear. An amount of 0 is still
  // rendered, because the result is then an element. A false or null suffix renders as nothing.
  const renderMoney = (amount: number | null | undefined, suffix?: string | false | null) =>
    amount != null && (
      <span dir="ltr" className="number">
        <MoneyAmount value={amount} tone="ink" size="sm" /> {suffix}
      </span>
    )
  // Missing parts are removed before joining, so no stray separators remain: colour 'Black' and
  // size 'M' alone give 'Black · M'. With no parts the text is empty and the row is skipped.
  const specsText = [item.color, item.size, item.capacity, item.connector, item.wattage]
    .filter(Boolean)
    .join(' · ')
  // A reorder level of 3 with a maximum of 20 reads '3 – 20'; without a maximum it reads '3'. The
  // result is an element even if no level is left, so this row is always drawn.
  const stockLevels = (
    <bdi dir="ltr">
      {[item.reorder_level, item.max_stock]
        .filter((level) => level !== null)
        .map(formatNumber)
        .join(' – ')}
    </bdi>
  )
  const warrantyGiver = pick(item.warranty_by === 'supplier' ? 'acc.bySupplier' : 'acc.byShop')
  // An empty array is truthy, so the row below checks the length before it uses this list. The
  // index is enough as a key because the lines hold no state of their own.
  const supplierCodes = item.supplier_skus.map(({ sku, party_name }, index) => (
    <span key={index} className="block">
      <DotSeparated>
        <span className="number">{sku}</span>
        {party_name}
      </DotSeparated>
    </span>
  ))
  // A row with a falsy value is left out, so conditions are written as `condition && value`. The
  // help term is also the React key, so two rows must not share one. A missing average cost or
  // stock value becomes 0 and keeps its row, while a missing profit removes it. A margin of 33.4
  // is shown as '33%'.
  const rows: [label: TextValue, help: HelpTerm, value: ReactNode][] = [
    ['acc.compatible', 'items.compatible', item.compatible],
    ['acc.size', 'items.size', specsText && <bdi dir="ltr">{specsText}</bdi>],
    ['acc.warranty', 'warranty', item.warranty_days > 0 && `${item.warranty_days} · ${warrantyGiver}`],
    ['acc.location', 'items.location', item.location],
    ['acc.wholesale', 'items.wholesale', renderMoney(item.wholesale_price)],
    ['acc.minPrice', 'items.minPrice', showsCosts && renderMoney(item.min_price)],
    [
      'acc.promo',
      'items.promo',
      renderMoney(item.promo_price, item.promo_to && `→ ${formatDate(item.promo_to)}`),
    ],
    ['acc.avgCost', 'items.avgCost', showsCosts && renderMoney(item.avg_cost ?? 0)],
    [
      'acc.profitEach',
      'items.profitEach',
      showsCosts && renderMoney(item.profit, item.margin_pct !== null && `${Math.round(item.margin_pct)}%`),
    ],
    ['acc.stockValue', 'items.stockValue', showsCosts && renderMoney(item.stock_value ?? 0)],
    ['acc.reorder', 'items.reorder', stockLevels],
    ['acc.supplierSkus', 'items.supplierSkus', supplierCodes.length > 0 && supplierCodes],
    ['acc.description', 'common.notes', item.description],
  ]
  return (
    <div className="card divide-y divide-line px-4 py-1">
      {rows.map(
        ([label, help, value]) => value && <KeyValueRow key={help} k={label} help={help} v={value} />,
      )}
    </div>
  )
}
