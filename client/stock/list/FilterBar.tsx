import { FileText, SlidersHorizontal } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useBrandsQuery } from '../../foundation/connection/reads.ts'
import { ChipButton, FilterChip, InlineButton, Text, toggleValue } from '../../foundation/kit/index.ts'
import { buildTextKey, fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { gradeLabel } from '../units/labels.ts'
import {
  countFilters,
  noExtraFilters,
  noTicks,
  type StockExtraFilters,
  type StockFilters,
  type StockSelection,
  type StockSort,
  stockSorts,
} from './filters.ts'
import { type FilterControls, StockFilterSheet } from './StockFilterSheet.tsx'

interface Props {
  filters: StockFilters
  onChange: (changes: Partial<StockFilters>) => void
  canCost: boolean
  /** `units`: the units in the server's answer. `shown`: how many of them are left after the brand filter. */
  units: Device[] | undefined
  shown: number | undefined
  /** The list shows only one model. A chip above this bar names it. */
  ofOneModel: boolean
  onReports: () => void
  /** Shown after the buttons, in the same line. */
  children?: ReactNode
}

/** The buttons for filters, order and reports, with the active filters below them. */
export function FilterBar({
  filters,
  onChange,
  canCost,
  units = [],
  shown,
  ofOneModel,
  onReports,
  children,
}: Props) {
  const { pick, cls } = useUiLanguage()
  const { sel, fx, mode, sort } = filters
  const [isOpen, setOpen] = useState(false)
  const brands = useBrandsQuery().data ?? []
  const suppliers = useShopQuery(isOpen || fx.supplier ? '/api/v1/parties?kind=supplier' : null).data ?? []
  const perBrand = new Map<string, number>()
  for (const { brand_id } of units) perBrand.set(brand_id, (perBrand.get(brand_id) ?? 0) + 1)
  const onFx = (fx: StockExtraFilters) => onChange({ fx })
  return (
    <div className="flex flex-col gap-1.5 wide:flex-row wide:flex-wrap wide:items-center wide:gap-x-3">
      <div className="sideways flex items-center gap-2">
        <FiltersButton n={countFilters(filters) + (mode ? 1 : 0)} onClick={() => setOpen(true)} />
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
        {children}
      </div>
      <ActiveFilterChips
        sel={sel}
        onSel={(sel) => onChange({ sel })}
        fx={fx}
        onFx={onFx}
        brandName={(id) => brands.find((brand) => brand.id === id)?.name ?? '—'}
        supplierName={suppliers.find(({ id }) => id === fx.supplier)?.name}
        extra={
          mode ? [{ key: 'mode', label: pick(`sfx.mode.${mode}`), remove: () => onChange({ mode: '' }) }] : []
        }
        onClearAll={() => onChange({ sel: noTicks, fx: noExtraFilters, mode: '' })}
        isPart={ofOneModel || filters.kind !== ''}
      />
      <StockFilterSheet
        open={isOpen}
        onClose={() => setOpen(false)}
        sel={sel}
        // Selecting a status here deselects the status card above the list, because only one of the two can filter the list.
        onSel={(sel) => onChange({ sel, ...(sel.status.length > 0 && { mode: '' }) })}
        fx={fx}
        onFx={onFx}
        brands={brands.flatMap((brand) =>
          perBrand.has(brand.id) ? { ...brand, count: perBrand.get(brand.id)! } : [],
        )}
        canCost={canCost}
        suppliers={suppliers}
        shown={shown}
      />
    </div>
  )
}

function FiltersButton({ n, onClick }: { n: number; onClick: () => void }) {
  const { pick, cls } = useUiLanguage()
  return (
    <button
      type="button"
      onClick={onClick}
      className={`inline-flex min-h-11 items-center gap-2 rounded-control border bg-surface px-3.5 font-bold hover:shade ${n ? 'border-ink' : 'border-line'} ${cls('md')}`}
    >
      <SlidersHorizontal size={18} />
      {pick('sfx.filters')}{' '}
      {n > 0 && (
        <span className="number grid size-5 place-items-center rounded-full bg-ink text-xs text-white">
          {n}
        </span>
      )}
    </button>
  )
}

interface Chip {
  key: string
  label: string
  remove: () => void
}

interface ChipsProps extends FilterControls {
  brandName: (id: string) => string
  supplierName: string | undefined
  extra: Chip[]
  onClearAll: () => void
  /** True if the page shows only one category or model. The text "no filter" would then be wrong, so it is hidden. */
  isPart: boolean
}

function ActiveFilterChips({
  sel,
  onSel,
  fx,
  onFx,
  brandName,
  supplierName,
  extra,
  onClearAll,
  isPart,
}: ChipsProps) {
  const { pick } = useUiLanguage()
  const under = (prefix: string) => (value: string) => pick(buildTextKey(prefix, value))
  const ticks = (list: keyof StockSelection, nameOf: (value: string) => string) =>
    sel[list].map((value) => ({
      key: `${list} ${value}`,
      label: nameOf(value),
      remove: () => onSel({ ...sel, [list]: toggleValue(sel[list], value) }),
    }))
  const more = (key: keyof StockExtraFilters, label: string) =>
    fx[key] ? [{ key, label, remove: () => onFx({ ...fx, [key]: noExtraFilters[key] }) }] : []
  const chips: Chip[] = [
    ...extra,
    ...ticks('status', under('stock.status.')),
    ...ticks('brand', brandName),
    ...ticks('condition', under('stock.condition.')),
    ...ticks('pta', under('stock.pta.')),
    ...ticks('verification', under('stock.verification.')),
    ...more('min', `${pick('devx.priceMin')} ${fx.min}`),
    ...more('max', `${pick('devx.priceMax')} ${fx.max}`),
    ...more('grade', gradeLabel(fx.grade)),
    ...more('ram', `RAM ${fx.ram} GB`),
    ...more('age', fillIn(pick('stock.fx.olderThan'), { n: fx.age })),
    ...more('supplier', supplierName ?? pick('stock.fx.supplier')),
    ...more('shelf', `${pick('stock.shelf')}: ${fx.shelf}`),
    ...more('costMin', `${pick('stock.fx.costMin')} ${fx.costMin}`),
    ...more('costMax', `${pick('stock.fx.costMax')} ${fx.costMax}`),
    ...more('lock', pick('devx.lockUnchecked')),
  ]
  // Hide this text on a phone, to leave more room for the first unit.
  if (!chips.length)
    return isPart ? null : (
      <div className="max-wide:hidden">
        <Text text="sfx.noFilter" size="sm" tone="muted" />
      </div>
    )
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
