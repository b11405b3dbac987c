/*
 * Shows the filter button, the order select and the reports button, with a chip below them for
 * each active filter. The filters belong to the parent: they arrive as a prop, and each control
 * answers through `onChange` with only the fields it changes. The only state kept here is whether
 * the filter sheet is open. The chips and the sheet read the same `selection` and `extraFilters`,
 * so removing a chip also clears its box in the sheet. The parent's new filters then come down
 * again and redraw both.
 */
import { FileText, SlidersHorizontal } from 'lucide-react'
import { useState } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useBrandsQuery } from '../../foundation/connection/reads.ts'
import { ChipButton, FilterChip, InlineButton, Text, toggleValue } from '../../foundation/kit/index.ts'
import { buildTextKey, fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { gradeLabel } from '../units/labels.ts'
import {
  countFilters,
  emptyExtraFilters,
  emptySelection,
  type StockExtraFilters,
  type StockFilters,
  type StockSelection,
  type StockSort,
  stockSorts,
} from './filters.ts'
import { type FilterControls, StockFilterSheet } from './StockFilterSheet.tsx'

interface Props {
  filters: StockFilters
  /**
   * Gets only the changed fields, so the receiver must keep the others. The order select, for
   * example, sends just `sort`.
   */
  onChange: (changes: Partial<StockFilters>) => void
  canSeeCost: boolean
  /** `units`: the units in the server's answer. `visibleCount`: how many of them are left after the brand filter. */
  units: Device[] | undefined
  visibleCount: number | undefined
  /** The list shows only one model. A chip above this bar names it. */
  showsOneModel: boolean
  onReports: () => void
}

/** The buttons for filters, order and reports, with the active filters below them. */
export function FilterBar({
  filters,
  onChange,
  canSeeCost,
  units = [],
  visibleCount,
  showsOneModel,
  onReports,
}: Props) {
  const { pick, cls } = useUiLanguage()
  // An empty `mode` means that no status card is chosen, which is why the code below tests it for
  // truth.
  const { selection, extraFilters, mode: selectedCard, sort } = filters
  const [isFilterSheetOpen, setFilterSheetOpen] = useState(false)
  const brands = useBrandsQuery().data ?? []
  // The supplier names are needed in two cases only: to fill the select in the open sheet, and to
  // name the supplier on its chip. Otherwise the path is null, and the list falls back to an empty
  // array.
  const suppliers =
    useShopQuery(isFilterSheetOpen || extraFilters.supplier ? '/api/v1/parties?kind=supplier' : null).data ??
    []
  // Counts the units of each brand before the brand filter applies. Units with the brands a, b, a
  // give a = 2 and b = 1, and ticking a changes neither number, so b stays on offer. Brands
  // without an entry here are left out of the sheet.
  const unitCountByBrand = new Map<string, number>()
  for (const { brand_id } of units) unitCountByBrand.set(brand_id, (unitCountByBrand.get(brand_id) ?? 0) + 1)
  // Replaces the whole object, so callers must copy the fields they don't change.
  const onExtraFilters = (extraFilters: StockExtraFilters) => onChange({ extraFilters })
  return (
    <div className="flex flex-col gap-1.5 wide:flex-row wide:flex-wrap wide:items-center wide:gap-x-3">
      <div className="sideways flex items-center gap-2">
        <FiltersButton
          filterCount={countFilters(filters) + (selectedCard ? 1 : 0)}
          onClick={() => setFilterSheetOpen(true)}
        />
        <select
          aria-label={pick('sfx.sortBy')}
          value={sort}
          onChange={({ target }) => onChange({ sort: target.value as StockSort })}
          className={`min-h-11 rounded-control border border-line bg-surface px-2 font-bold text-ellipsis ${cls('md')}`}
        >
          {stockSorts.map((value) => (
            <option key={value} value={value}>
              {pick(`stock.${value}`)}
            </option>
          ))}
        </select>
        <ChipButton
          icon={<FileText size={18} className="hidden wide:block" />}
          text="sfx.reports"
          onClick={onReports}
        />
      </div>
      <ActiveFilterChips
        selection={selection}
        onSelection={(selection) => onChange({ selection })}
        extraFilters={extraFilters}
        onExtraFilters={onExtraFilters}
        findBrandName={(id) => brands.find((brand) => brand.id === id)?.name ?? '—'}
        supplierName={suppliers.find(({ id }) => id === extraFilters.supplier)?.name}
        statusCardChips={
          selectedCard
            ? [{ key: 'mode', label: pick(`sfx.mode.${selectedCard}`), remove: () => onChange({ mode: '' }) }]
            : []
        }
        onClearAll={() => onChange({ selection: emptySelection, extraFilters: emptyExtraFilters, mode: '' })}
        isPartialList={showsOneModel || filters.kind !== ''}
      />
      <StockFilterSheet
        open={isFilterSheetOpen}
        onClose={() => setFilterSheetOpen(false)}
        selection={selection}
        // Selecting a status here deselects the status card above the list, because only one of the two can filter the list.
        onSelection={(selection) => onChange({ selection, ...(selection.status.length > 0 && { mode: '' }) })}
        extraFilters={extraFilters}
        onExtraFilters={onExtraFilters}
        brands={brands.flatMap((brand) =>
          unitCountByBrand.has(brand.id) ? { ...brand, count: unitCountByBrand.get(brand.id)! } : [],
        )}
        canSeeCost={canSeeCost}
        suppliers={suppliers}
        visibleCount={visibleCount}
      />
    </div>
  )
}

/**
 * The count includes the status card, which the caller adds as 1: two filters and a chosen card
 * show 3. At zero the border turns lighter and the badge is left out. The comparison `> 0`
 * matters, because React would print a bare 0.
 */
function FiltersButton({ filterCount, onClick }: { filterCount: number; onClick: () => void }) {
  const { pick, cls } = useUiLanguage()
  return (
    <button
      type="button"
      onClick={onClick}
      className={`inline-flex min-h-11 items-center gap-2 rounded-control border bg-surface px-3.5 font-bold hover:shade ${filterCount ? 'border-ink' : 'border-line'} ${cls('md')}`}
    >
      <SlidersHorizontal size={18} />
      {pick('sfx.filters')}{' '}
      {filterCount > 0 && (
        <span className="number grid size-5 place-items-center rounded-full bg-ink text-xs text-white">
          {filterCount}
        </span>
      )}
    </button>
  )
}

/**
 * One removable filter, whichever part of the filters it comes from.
 */
interface Chip {
  /**
   * Must be unique among all chips in the row, because it is the React key. Values of a selection
   * carry their filter's name for this reason, as in `status sold`.
   */
  key: string
  label: string
  /**
   * Closes over the filters of the render that made the chip and changes only its own part of
   * them.
   */
  remove: () => void
}

interface ChipsProps extends FilterControls {
  /**
   * Must return a text for unknown ids too. The caller gives a dash while the brands are loading.
   */
  findBrandName: (id: string) => string
  /**
   * `undefined` while the suppliers are loading or if none is chosen. The chip then shows the
   * general word for supplier.
   */
  supplierName: string | undefined
  /**
   * Ready-made by the caller, because the status card is in neither `selection` nor `extraFilters`
   * and can't be removed through their callbacks. Empty if no card is chosen.
   */
  statusCardChips: Chip[]
  /**
   * Must reset the status card as well, since its chip is in the same row.
   */
  onClearAll: () => void
  /** True if the page shows only one category or model. The text "no filter" would then be wrong, so it is hidden. */
  isPartialList: boolean
}

/**
 * Collects the chips of all filters in one flat array, whose order is the order on the screen, and
 * draws the row from it.
 */
function ActiveFilterChips({
  selection,
  onSelection,
  extraFilters,
  onExtraFilters,
  findBrandName,
  supplierName,
  statusCardChips,
  onClearAll,
  isPartialList,
}: ChipsProps) {
  const { pick } = useUiLanguage()
  // Takes the prefix first and the value later, so that the result fits `formatValue` just as
  // `findBrandName` does.
  const createLabelFunction = (prefix: string) => (value: string) => pick(buildTextKey(prefix, value))
  // Makes one chip for each selected value: a status filter of in_stock and sold gives two. The
  // value is in the list when its chip is drawn, so toggling it takes it out.
  const createSelectionChips = (filterName: keyof StockSelection, formatValue: (value: string) => string) =>
    selection[filterName].map((value) => ({
      key: `${filterName} ${value}`,
      label: formatValue(value),
      remove: () => onSelection({ ...selection, [filterName]: toggleValue(selection[filterName], value) }),
    }))
  // Returns an array of one chip or none, so that the list below can spread it. The label is an
  // argument and is therefore built even if the filter is unset. Removing the chip restores the
  // field's own value from `emptyExtraFilters`, because not every field has to be empty in the
  // same way.
  const createExtraFilterChip = (key: keyof StockExtraFilters, label: string) =>
    extraFilters[key]
      ? [{ key, label, remove: () => onExtraFilters({ ...extraFilters, [key]: emptyExtraFilters[key] }) }]
      : []
  const chips: Chip[] = [
    ...statusCardChips,
    ...createSelectionChips('status', createLabelFunction('stock.status.')),
    ...createSelectionChips('brand', findBrandName),
    ...createSelectionChips('condition', createLabelFunction('stock.condition.')),
    ...createSelectionChips('pta', createLabelFunction('stock.pta.')),
    ...createExtraFilterChip('min', `${pick('devx.priceMin')} ${extraFilters.min}`),
    ...createExtraFilterChip('max', `${pick('devx.priceMax')} ${extraFilters.max}`),
    ...createExtraFilterChip('grade', gradeLabel(extraFilters.grade)),
    ...createExtraFilterChip('ram', `RAM ${extraFilters.ram} GB`),
    ...createExtraFilterChip('age', fillIn(pick('stock.fx.olderThan'), { n: extraFilters.age })),
    ...createExtraFilterChip('supplier', supplierName ?? pick('stock.fx.supplier')),
    ...createExtraFilterChip('shelf', `${pick('stock.shelf')}: ${extraFilters.shelf}`),
    ...createExtraFilterChip('costMin', `${pick('stock.fx.costMin')} ${extraFilters.costMin}`),
    ...createExtraFilterChip('costMax', `${pick('stock.fx.costMax')} ${extraFilters.costMax}`),
    ...createExtraFilterChip('lock', pick('devx.lockUnchecked')),
  ]
  // Without chips there is nothing to clear either, so the whole row goes, including its button.
  if (!chips.length) return isPartialList ? null : <Text text="sfx.none" size="sm" tone="muted" />
  return (
    <div data-testid="active-filters" className="sideways flex items-center gap-1.5 wide:flex-wrap">
      {chips.map(({ key, label, remove }) => (
        <FilterChip key={key} text={{ en: label }} onRemove={remove} />
      ))}
      <span className="ms-1.5">
        <InlineButton text="sfx.clearAll" onClick={onClearAll} />
      </span>
    </div>
  )
}
