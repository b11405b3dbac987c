import { useEffect, useState } from 'react'
import type { FilePath } from '../../../contract/paths.ts'
import type { Device, DeviceFilter } from '../../../contract/stock/devices.ts'
import { type StockColumnKey, sortRowsBy } from '../../../contract/stock/lists.ts'
import { deviceCategories, deviceConditions, ptaStatuses } from '../../../contract/stock/values.ts'
import { activeShopKey, queryString } from '../../foundation/connection/queries.ts'
import { useSession } from '../../foundation/connection/session.ts'
import type { ColumnSort } from './columns.ts'
import type { CategoryFilter } from './StockKindChips.tsx'

/** The selected values of each filter. */
export type StockSelection = Record<'status' | 'brand' | 'condition' | 'pta', string[]>

export const emptySelection: StockSelection = { status: [], brand: [], condition: [], pta: [] }

export const emptyExtraFilters = {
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
export type StockExtraFilters = typeof emptyExtraFilters

const singleStatusCards = ['in_repair', 'faulty', 'with_customer_for_approval'] as const
/** The selected status card. */
export type StockMode = (typeof singleStatusCards)[number] | 'sellable' | 'reserved' | 'inspection' | 'locked'

export const stockSorts = ['newest', 'oldest', 'priceLow', 'priceHigh'] as const
export type StockSort = (typeof stockSorts)[number]

export interface StockFilters {
  /** The values that are ticked in the filter sheet. */
  selection: StockSelection
  sort: StockSort
  kind: CategoryFilter
  /** The selected status card above the list. Empty: none is selected. */
  mode: StockMode | ''
  /** The other fields of the filter sheet, such as the price range. */
  extraFilters: StockExtraFilters
}

const defaultFilters: StockFilters = {
  selection: { ...emptySelection, status: ['in_stock'] },
  sort: 'newest',
  kind: '',
  mode: '',
  extraFilters: emptyExtraFilters,
}

// Save the filters for each shop and user. Brands and dealers belong to one shop, and would find nothing in another.
const buildStorageKey = () => `stock.filters.v5.${activeShopKey()}.${useSession.getState().me?.user.id}`

/**
 * Returns the initial filters. If the URL contains filters, only those apply. Otherwise the page begins with the last filters of
 * this browser tab.
 */
export function readInitialFilters(searchParams: URLSearchParams): StockFilters {
  if (!['condition', 'pta_status', 'category', 'model_id', 'brand_id'].some((name) => searchParams.get(name)))
    return readStoredFilters()
  const listValuesInUrl = <Value extends string>(name: string, allowedValues: readonly Value[]) =>
    allowedValues.filter((value) => value === searchParams.get(name))
  return {
    ...defaultFilters,
    kind: listValuesInUrl('category', deviceCategories)[0] ?? '',
    selection: {
      ...defaultFilters.selection,
      brand: searchParams.getAll('brand_id'),
      condition: listValuesInUrl('condition', deviceConditions),
      pta: listValuesInUrl('pta_status', ptaStatuses),
    },
  }
}

/** Reads the filters that this browser tab used last. */
function readStoredFilters(): StockFilters {
  try {
    const storedFilters: Partial<StockFilters> = JSON.parse(sessionStorage.getItem(buildStorageKey()) ?? '{}')
    const selection = { ...defaultFilters.selection, ...storedFilters.selection }
    if (Object.values(selection).every(Array.isArray))
      return {
        ...defaultFilters,
        ...storedFilters,
        selection,
        extraFilters: { ...emptyExtraFilters, ...storedFilters.extraFilters },
      }
  } catch {
    // Ignore saved filters that can't be read.
  }
  return defaultFilters
}

export function useStockFilters(searchParams: URLSearchParams) {
  const [filters, setFilters] = useState(() => readInitialFilters(searchParams))
  const [storageKey] = useState(buildStorageKey)
  useEffect(() => {
    try {
      sessionStorage.setItem(storageKey, JSON.stringify(filters))
    } catch {
      // If the browser refuses to save the filters, they last until the page is closed.
    }
  }, [storageKey, filters])
  return [
    filters,
    (changes: Partial<StockFilters>) => setFilters((latestFilters) => ({ ...latestFilters, ...changes })),
  ] as const
}

export const countFilters = ({ selection, extraFilters }: Pick<StockFilters, 'selection' | 'extraFilters'>) =>
  Object.values(selection).flat().length + Object.values(extraFilters).filter(Boolean).length

/** Everything that decides which units the page lists. */
interface StockListQuery extends StockFilters {
  q: string
  modelId: string | undefined
  canSeeCost: boolean
}

/** The maximum number of units in one answer of the server. */
export const maxListedUnits = 500

const numberOrUndefined = (typedNumber: string) => (typedNumber === '' ? undefined : Number(typedNumber))

/**
 * Converts the filters into a request, except the brands. The screen filters these itself, because the filter sheet counts the
 * units of each brand.
 */
export function toDeviceFilter({
  q,
  modelId,
  canSeeCost,
  selection,
  kind,
  mode: selectedCard,
  extraFilters,
}: StockListQuery) {
  const trueIfSelected = (card: StockMode) => selectedCard === card || undefined
  return {
    q,
    // A selected card lists the units of one `status`. Without a card, `statuses` are those ticked in the filter sheet.
    status:
      selectedCard === 'locked' ? 'in_stock' : singleStatusCards.find((status) => status === selectedCard),
    statuses: selectedCard ? '' : selection.status.join(),
    with_faulty: trueIfSelected('locked'),
    model_id: modelId,
    category: kind,
    conditions: selection.condition.join(),
    pta_statuses: selection.pta.join(),
    limit: maxListedUnits,
    grade: extraFilters.grade,
    ram_gb: numberOrUndefined(extraFilters.ram),
    price_min: numberOrUndefined(extraFilters.min),
    price_max: numberOrUndefined(extraFilters.max),
    lock_unchecked: extraFilters.lock || undefined,
    sellable: trueIfSelected('sellable'),
    inspection: trueIfSelected('inspection'),
    reserved: trueIfSelected('reserved'),
    locked: trueIfSelected('locked'),
    location: extraFilters.shelf,
    age_min: numberOrUndefined(extraFilters.age),
    cost_min: canSeeCost ? numberOrUndefined(extraFilters.costMin) : undefined,
    cost_max: canSeeCost ? numberOrUndefined(extraFilters.costMax) : undefined,
    supplier_id: extraFilters.supplier,
  } satisfies DeviceFilter
}

/** Returns the units of the selected brands, in the order that the user has chosen. */
export function filterAndSortUnits(
  units: Device[],
  { selection, sort }: Pick<StockListQuery, 'selection' | 'sort'>,
): Device[] {
  const brandUnits = selection.brand.length
    ? units.filter((unit) => selection.brand.includes(unit.brand_id))
    : units
  const sortsByPrice = sort === 'priceLow' || sort === 'priceHigh'
  return sortRowsBy(
    brandUnits,
    (unit) => (sortsByPrice ? (unit.asking_price ?? 0) : Date.parse(unit.first_seen_at)),
    sort === 'priceLow' || sort === 'oldest',
  )
}

const exportParamsBySort: Record<StockSort, object> = {
  newest: {},
  oldest: { sort: 'oldest' },
  priceLow: { sort: 'asking' },
  priceHigh: { sort: 'asking', desc: true },
}

/** Returns the URL that exports the list with the same filters, columns and order. The export has no maximum length. */
export function stockExportPath(
  listQuery: StockListQuery,
  fields: StockColumnKey[],
  columnSort: ColumnSort | null,
): FilePath {
  const { status = 'all', statuses, limit, ...filter } = toDeviceFilter(listQuery)
  return `/api/v1/exports/stock${queryString({
    status,
    cols: ['name', ...fields].join(),
    statuses,
    brand_ids: listQuery.selection.brand.join(),
    ...filter,
    ...(columnSort
      ? { sort: columnSort.key, desc: !columnSort.isAscending || undefined }
      : exportParamsBySort[listQuery.sort]),
  })}`
}
