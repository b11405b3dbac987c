import type { Device } from '../../../contract/stock/devices.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { formatMoney, formatWhole } from '../../foundation/format/index.ts'
import { HelpButton } from '../../foundation/kit/index.ts'
import { useIsWideScreen } from '../../foundation/look/wideScreen.ts'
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
  const canSeeCost = useIsOwnerOrManager()
  const isWide = useIsWideScreen()
  const { filters, changeFilters, units, rows, q, modelId } = stockSearch
  const { kind, mode: selectedCard } = filters
  const kindChips = <StockKindChips value={kind} onChange={(kind) => changeFilters({ kind })} />
  const statusCards = (
    <StockStatusCards
      kind={kind}
      selectedCard={selectedCard}
      onSelectCard={(selectedCard) => changeFilters({ mode: selectedCard })}
    />
  )
  const filterBarProps = {
    filters,
    onChange: changeFilters,
    canSeeCost,
    units,
    visibleCount: rows?.length,
    showsOneModel: modelId !== undefined,
    onReports,
  }
  const viewControls = (
    <>
      {/*
       * On a phone, this line scrolls sideways. Put the columns button first, so that the edge of the screen doesn't cut through
       * the chosen view.
       */}
      <div className="flex items-center gap-1 max-wide:flex-row-reverse max-wide:gap-2 wide:w-md">
        <StockViewSwitch value={viewChoices.view} onChange={viewChoices.chooseView} />
        <StockFieldsPicker value={viewChoices.fields} onChange={viewChoices.chooseFields} />
      </div>
      {rows && <ListSummary rows={rows} category={kind} canSeeCost={canSeeCost} />}
    </>
  )
  return (
    // During a search, show the results first on a phone.
    <div className={`flex flex-col gap-1.5 wide:gap-3 ${q ? 'max-wide:order-last' : ''}`}>
      {isWide ? (
        <>
          {kindChips}
          <FilterBar {...filterBarProps} />
          {statusCards}
          <div className="flex flex-wrap items-center gap-x-6">{viewControls}</div>
        </>
      ) : (
        // Use two lines that scroll sideways, so that the list starts on the first screen.
        <>
          <div className="sideways flex items-center gap-2">
            {kindChips}
            {statusCards}
          </div>
          <FilterBar {...filterBarProps}>{viewControls}</FilterBar>
        </>
      )}
    </div>
  )
}

function ListSummary({
  rows,
  category,
  canSeeCost,
}: {
  rows: Device[]
  category: CategoryFilter
  canSeeCost: boolean
}) {
  const { pick, cls } = useUiLanguage()
  const countedCategory = category || (rows.length === 1 ? rows[0]!.category : 'all')
  const renderTotal = (label: string, amount: number) => (
    <span>
      {label} <b className="number text-ink">{formatMoney(amount)}</b>
    </span>
  )
  return (
    <div
      data-testid="stock-summary"
      className={`flex flex-1 items-center gap-x-3 whitespace-nowrap text-muted wide:flex-wrap wide:justify-end ${cls('sm')}`}
    >
      <b className="text-ink">
        {fillIn(pick(`stock.countBy.${countedCategory}`), { n: formatWhole(rows.length) })}
      </b>
      <span className="wide:order-last">
        <HelpButton term="stock.card" size="sm" />
      </span>
      {renderTotal(pick('sfx.askingTotal'), sumPrices(rows, 'asking_price'))}
      {canSeeCost && renderTotal(pick('sfx.costTotal'), sumPrices(rows, 'cost_price'))}
    </div>
  )
}
