import { useEffect, useState } from 'react'
import type { FilePath } from '../../../contract/paths.ts'
import { sortNameMatchesFirst } from '../../../contract/search.ts'
import type { Device, DeviceFilter } from '../../../contract/stock/devices.ts'
import { priceSortKey, type StockColumnKey, sortRowsBy } from '../../../contract/stock/lists.ts'
import {
  deviceCategories,
  deviceConditions,
  ptaStatuses,
  shelfStatuses,
  stockPageStatuses,
  verificationStatuses,
} from '../../../contract/stock/values.ts'
import { activeShopKey, queryString } from '../../foundation/connection/queries.ts'
import { useSession } from '../../foundation/connection/session.ts'
import type { ColumnSort } from './columns.ts'
import type { DeviceKind } from './StockKindChips.tsx'

/** The selected values of each filter. `verification` has no checkboxes: only links from the audit set it. */
export type StockSelection = Record<'status' | 'brand' | 'condition' | 'pta' | 'verification', string[]>

export const noTicks: StockSelection = { status: [], brand: [], condition: [], pta: [], verification: [] }

export const noExtraFilters = {
  grade: '',
  ram: '',
  min: '',
  max: '',
  /** Show only units whose locks were never checked. */
  lock: false,
  age: '',
  costMin: '',
  costMax: '',
  supplier: '',
  shelf: '',
}
export type StockExtraFilters = typeof noExtraFilters

const statusModes = ['in_repair', 'faulty', 'with_customer_for_approval'] as const
/** The selected status card. */
export type StockMode = (typeof statusModes)[number] | 'sellable' | 'reserved' | 'inspection' | 'locked'

export const stockSorts = ['newest', 'oldest', 'priceLow', 'priceHigh'] as const
export type StockSort = (typeof stockSorts)[number]

export interface StockFilters {
  sel: StockSelection
  sort: StockSort
  kind: DeviceKind
  mode: StockMode | ''
  fx: StockExtraFilters
}

const defaults: StockFilters = {
  sel: noTicks,
  sort: 'newest',
  kind: '',
  mode: '',
  fx: noExtraFilters,
}

// Save the filters for each shop and user. Brands and dealers belong to one shop, and would find nothing in another.
const place = () => `stock.filters.v2.${activeShopKey()}.${useSession.getState().me?.user.id}`

/**
 * Returns the initial filters. If the URL contains filters, only those apply. Otherwise the page begins with the last filters of
 * this browser tab.
 */
export function firstFilters(route: URLSearchParams): StockFilters {
  if (
    !['condition', 'pta_status', 'verification', 'category', 'model_id', 'brand_id'].some((name) =>
      route.get(name),
    )
  )
    return readKept()
  const named = <Value extends string>(name: string, known: readonly Value[]) =>
    known.filter((value) => route.getAll(name).includes(value))
  return {
    ...defaults,
    kind: named('category', deviceCategories)[0] ?? '',
    sel: {
      // Include faulty units, because the figures that link to this list count them, too.
      status: [...shelfStatuses],
      brand: route.getAll('brand_id'),
      condition: named('condition', deviceConditions),
      pta: named('pta_status', ptaStatuses),
      verification: named('verification', verificationStatuses),
    },
  }
}

function readKept(): StockFilters {
  try {
    const kept: Partial<StockFilters> = JSON.parse(sessionStorage.getItem(place()) ?? '{}')
    const sel = kept.sel ? { ...noTicks, ...kept.sel } : defaults.sel
    if (Object.values(sel).every(Array.isArray))
      return { ...defaults, ...kept, sel, fx: { ...noExtraFilters, ...kept.fx } }
  } catch {
    // Ignore saved filters that can't be read.
  }
  return defaults
}

export function useStockFilters(route: URLSearchParams) {
  const [filters, setFilters] = useState(() => firstFilters(route))
  const [keptAt] = useState(place)
  useEffect(() => {
    try {
      sessionStorage.setItem(keptAt, JSON.stringify(filters))
    } catch {
      // If the browser refuses to save the filters, they last until the page is closed.
    }
  }, [keptAt, filters])
  return [filters, (changes: Partial<StockFilters>) => setFilters((now) => ({ ...now, ...changes }))] as const
}

export const countFilters = ({ sel, fx }: Pick<StockFilters, 'sel' | 'fx'>) =>
  Object.values(sel).flat().length + Object.values(fx).filter(Boolean).length

/** Everything that decides which units the page lists. */
export interface StockQuestion extends StockFilters {
  q: string
  modelId: string | undefined
  canCost: boolean
}

/** The maximum number of units in one answer of the server. */
export const maxListed = 500

const asNumber = (typed: string) => (typed === '' ? undefined : Number(typed))

/**
 * Converts the filters into a request, except the brands. The screen filters these itself, because the filter sheet counts the
 * units of each brand.
 */
export function deviceListFilter({ q, modelId, canCost, sel, kind, mode, fx }: StockQuestion) {
  const isOn = (wanted: StockMode) => mode === wanted || undefined
  return {
    q,
    status: mode === 'locked' ? 'in_stock' : statusModes.find((status) => status === mode),
    // If no status is selected, list all units of the shop except those on amanat.
    statuses: mode ? '' : (sel.status.length ? sel.status : stockPageStatuses).join(),
    with_faulty: isOn('locked'),
    model_id: modelId,
    category: kind,
    conditions: sel.condition.join(),
    pta_statuses: sel.pta.join(),
    verification: sel.verification.join(),
    limit: maxListed,
    grade: fx.grade,
    ram_gb: asNumber(fx.ram),
    price_min: asNumber(fx.min),
    price_max: asNumber(fx.max),
    lock_unchecked: fx.lock || undefined,
    sellable: isOn('sellable'),
    inspection: isOn('inspection'),
    reserved: isOn('reserved'),
    locked: isOn('locked'),
    location: fx.shelf,
    age_min: asNumber(fx.age),
    cost_min: canCost ? asNumber(fx.costMin) : undefined,
    cost_max: canCost ? asNumber(fx.costMax) : undefined,
    supplier_id: fx.supplier,
  } satisfies DeviceFilter
}

/** Returns the units of the selected brands, in the order that the user has chosen. */
export function unitsShown(
  units: Device[],
  { sel, sort, q }: Pick<StockQuestion, 'sel' | 'sort' | 'q'>,
): Device[] {
  const kept = sel.brand.length ? units.filter((d) => sel.brand.includes(d.brand_id)) : units
  const byPrice = sort === 'priceLow' || sort === 'priceHigh'
  const sorted = sortRowsBy(
    kept,
    (d) => (byPrice ? priceSortKey(d) : Date.parse(d.first_seen_at)),
    sort === 'priceLow' || sort === 'oldest',
  )
  return q ? sortNameMatchesFirst(sorted, q) : sorted
}

const exportOrders: Record<StockSort, object> = {
  newest: {},
  oldest: { sort: 'oldest' },
  priceLow: { sort: 'asking' },
  priceHigh: { sort: 'asking', desc: true },
}

/** Returns the URL that exports the list with the same filters, columns and order. The export has no maximum length. */
export function stockExportPath(
  question: StockQuestion,
  fields: StockColumnKey[],
  by: ColumnSort | null,
): FilePath {
  const { status = 'all', statuses, limit, ...filter } = deviceListFilter(question)
  return `/api/v1/exports/stock${queryString({
    status,
    cols: ['name', ...fields].join(),
    statuses,
    brand_ids: question.sel.brand.join(),
    ...filter,
    ...(by ? { sort: by.key, desc: !by.up || undefined } : exportOrders[question.sort]),
  })}`
}
