/*
 * Arranges the controls above the stock list and sums up what the list shows. The controls for
 * kind, filters and status cards all report to the same `changeFilters`, each with only its own
 * fields. The result comes back through `stockSearch` as `units` and `rows`, from which the brand
 * counts and the totals follow. The view and the visible fields take a separate path through
 * `viewChoices`, so they don't touch the filters.
 */
import type { Device } from '../../../contract/stock/devices.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { formatMoney, formatWhole } from '../../foundation/format/index.ts'
import { HelpButton } from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { sumPrices } from './columns.ts'
import { FilterBar } from './FilterBar.tsx'
import type { MatchingUnits } from './matchingUnits.ts'
import { type CategoryFilter, StockKindChips } from './StockKindChips.tsx'
import { StockStatusCards } from './StockStatusCards.tsx'
import { StockFieldsPicker, StockViewSwitch, type ViewChoices } from './viewChoices.tsx'

interface Props {
  stockSearch: MatchingUnits
  viewChoices: ViewChoices
  onReports: () => void
}

/** Everything above the list that narrows, orders or counts it: kinds, status cards, filters, the view and the totals. */
export function StockControls({ stockSearch, viewChoices, onReports }: Props) {
  // Governs both places where cost appears: the cost fields in the filter sheet and the cost
  // total.
  const canSeeCost = useIsOwnerOrManager()
  // `units` still contains the brands that are filtered out, while `rows` is what remains. The
  // summary waits until `rows` exists, but an empty list does get one, with a count of 0.
  const { filters, changeFilters, units, rows, modelId } = stockSearch
  const { kind, mode: selectedCard } = filters
  return (
    <div className="flex flex-col gap-1.5 wide:gap-3">
      <StockKindChips value={kind} onChange={(kind) => changeFilters({ kind })} />
      <FilterBar
        filters={filters}
        onChange={changeFilters}
        canSeeCost={canSeeCost}
        units={units}
        visibleCount={rows?.length}
        showsOneModel={modelId !== undefined}
        onReports={onReports}
      />
      <StockStatusCards
        kind={kind}
        selectedCard={selectedCard}
        onSelectCard={(selectedCard) => changeFilters({ mode: selectedCard })}
      />
      <div className="flex flex-wrap items-center gap-x-6 gap-y-1.5">
        <div className="flex items-center gap-1 max-wide:w-full wide:w-md">
          <StockViewSwitch value={viewChoices.view} onChange={viewChoices.chooseView} />
          <StockFieldsPicker value={viewChoices.fields} onChange={viewChoices.chooseFields} />
        </div>
        {rows && <ListSummary rows={rows} category={kind} canSeeCost={canSeeCost} />}
      </div>
    </div>
  )
}

/**
 * Counts and adds up the rows it is given. The help button shares a span with the last total, so
 * that it can't wrap to a line of its own: that is the cost total if the user may see it,
 * otherwise the asking total.
 */
function ListSummary({
  rows,
  category,
  canSeeCost,
}: {
  rows: Device[]
  /**
   * Empty if all kinds are shown. The count then uses the text for `all`.
   */
  category: CategoryFilter
  canSeeCost: boolean
}) {
  const { pick, cls } = useUiLanguage()
  const renderTotal = (label: string, amount: number) => (
    <span className="whitespace-nowrap">
      {label} <b className="number text-ink">{formatMoney(amount)}</b>
    </span>
  )
  const askingTotal = renderTotal(pick('sfx.askingTotal'), sumPrices(rows, 'asking_price'))
  // `false` without the right to see cost. Otherwise it is an element, which counts as true even
  // if the sum is 0, so the checks below depend on the right and not on the amount.
  const costTotal = canSeeCost && renderTotal(pick('sfx.costTotal'), sumPrices(rows, 'cost_price'))
  return (
    <div
      data-testid="stock-summary"
      className={`flex flex-wrap items-center gap-x-2 text-muted wide:flex-1 wide:justify-end ${cls('sm')}`}
    >
      <b className="text-ink">
        {fillIn(pick(`stock.countBy.${category || 'all'}`), { n: formatWhole(rows.length) })}
      </b>
      {costTotal && askingTotal}
      <span className="flex items-center">
        {costTotal || askingTotal}
        <HelpButton term="stock.card" size="sm" />
      </span>
    </div>
  )
}
