/*
 * Lists the shop's accessories in a searchable, filterable list with tabs for all stock, low stock
 * and boxes still pending. The item category lives in the URL, while the tab, the search text and
 * the other filters are history state that the URL only seeds. The tab, filters, category and
 * debounced search together form one query, whose rows go to a virtualized list. The pending tab
 * bypasses that query, the search and the filters, and shows a list that loads itself. Creating an
 * item leads to its own page, and creating several leads back to this list.
 */
import { ChartColumn, Plus, SlidersHorizontal } from 'lucide-react'
import { memo, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { ItemRow } from '../../contract/accessories/items.ts'
import { queryString, useShopQuery } from '../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../foundation/connection/session.ts'
import { RowActions } from '../foundation/corrections/index.ts'
import { useDebouncedText } from '../foundation/debouncedText.ts'
import { formatNumber } from '../foundation/format/index.ts'
import { useHistoryState } from '../foundation/historyState.ts'
import {
  Badge,
  BottomSheet,
  ChipButton,
  ChoiceChips,
  Column,
  Columns,
  DotSeparated,
  FilterChip,
  HelpButton,
  ListRow,
  PageHeader,
  SearchBox,
  SegmentedChoice,
  SquareButton,
  VirtualRows,
  WithHelp,
} from '../foundation/kit/index.ts'
import { useBarcodeScan } from '../foundation/scan/index.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { MatchingPeople } from '../stock/list/OtherMatches.tsx'
import { StockKindChips } from '../stock/list/StockKindChips.tsx'
import { ItemForm } from './form/ItemForm.tsx'
import { FigureAndAmount, ItemName, LowStockBadge, listItemFacts } from './ItemLines.tsx'
import { PendingBoxItems } from './PendingBoxItems.tsx'
import {
  availableQty,
  gradeLabel,
  itemKindLabel,
  itemTitle,
  useDeleteItem,
  useItemOptions,
} from './record.ts'

/**
 * These values also select the help text, through `items.tabs.${tab}`, so a new tab needs a help
 * entry of that name. `as const` keeps them literal, and `Tab` is derived from them.
 */
const itemListTabs = [
  { value: 'stock', text: 'acc.qty' },
  { value: 'low', text: 'acc.low' },
  { value: 'pending', text: 'acc.pending' },
] as const
type Tab = (typeof itemListTabs)[number]['value']

/**
 * An empty `brand` or `grade` means that the filter is off.
 */
interface Filters {
  brand: string
  grade: string
  onlyOutOfStock: boolean
}

export function AccessoriesPage() {
  const [params, setParams] = useSearchParams()
  // `category` is left out of the key, so adding or removing it keeps the mounted list with its
  // search and filters. A change from `?q=cable&category=x` to `?q=cable` gives the same key,
  // whereas a change of `q` gives a new one.
  const { category = '', ...otherParams } = Object.fromEntries(params)
  // The `key` resets the list when a link or the search in the top bar changes the URL's parameters.
  return (
    <ItemList
      key={JSON.stringify(otherParams)}
      params={params}
      category={category}
      onClearCategory={() => setParams(otherParams, { replace: true })}
    />
  )
}

interface ListProps {
  params: URLSearchParams
  /** The kind of items, taken from the URL. */
  category: string
  onClearCategory: () => void
}

/**
 * Holds the state that the filters, the list and the form for new items share. The initial values
 * come from `params` because the parent's key remounts this component when `tab`, `q` or `out`
 * changes in the URL.
 */
function ItemList({ params, category, onClearCategory }: ListProps) {
  const navigate = useNavigate()
  // From the URL only `low` is recognized; any other value, `pending` included, starts on the
  // stock tab.
  const [tab, setTab] = useHistoryState<Tab>('tab', params.get('tab') === 'low' ? 'low' : 'stock')
  const [search, setSearch] = useHistoryState('q', params.get('q') ?? '')
  const [filters, setFilters] = useHistoryState<Filters>('filters', {
    brand: '',
    grade: '',
    onlyOutOfStock: params.get('out') === '1',
  })
  const [isAdding, setAdding] = useState(false)
  // Trimmed before the delay, so a space typed at either end doesn't change the query.
  const q = useDebouncedText(search.trim())
  // `onlyOutOfStock` is taken out because the server knows it as `out_only`. The brand and the
  // grade keep their own names.
  const { onlyOutOfStock, ...brandAndGrade } = filters
  // The two flags are sent as true or left undefined, never as false. The low tab with the
  // out-of-stock filter on sets both `low_only` and `out_only`.
  const query = queryString({
    low_only: tab === 'low' || undefined,
    q,
    category,
    ...brandAndGrade,
    out_only: onlyOutOfStock || undefined,
  })
  // On the pending tab the path is null, as `PendingBoxItems` makes its own request.
  const itemsQuery = useShopQuery(tab === 'pending' ? null : `/api/v1/accessories${query}`, {
    search: Boolean(q),
  })
  const mayChangeItems = useIsOwnerOrManager()
  const deleteItem = useDeleteItem()
  // A scanned code replaces the search text. The pending tab has no search box, so it registers no
  // handler.
  useBarcodeScan(tab === 'pending' ? undefined : setSearch)

  return (
    <>
      <PageHeader
        title="acc.title"
        help="items.page"
        right={
          <SquareButton
            icon={<Plus size={22} />}
            text="acc.new"
            tone="bg-emerald text-white"
            onClick={() => setAdding(true)}
          />
        }
      />
      <div className="mb-3">
        <StockKindChips
          value="items"
          onChange={(category) => navigate(`/stock${queryString({ category })}`)}
        />
      </div>
      <Columns split="narrow-wide">
        <Column>
          <WithHelp help={`items.tabs.${tab}`}>
            <SegmentedChoice options={itemListTabs} value={tab} onChange={setTab} />
          </WithHelp>
          {tab !== 'pending' && (
            <>
              <SearchBox
                value={search}
                onChange={setSearch}
                placeholder="items.search"
                scan="items"
                help="common.search"
              />
              <ItemFilters
                value={filters}
                onChange={(changes) => setFilters({ ...filters, ...changes })}
                category={category}
                onClearCategory={onClearCategory}
              />
            </>
          )}
        </Column>
        <Column>
          {tab !== 'pending' && q && <MatchingPeople q={q} />}
          {tab === 'pending' ? (
            <PendingBoxItems />
          ) : (
            <VirtualRows
              rows={itemsQuery.data}
              error={itemsQuery.error}
              retry={itemsQuery.refetch}
              empty="acc.none"
              keyOf={({ id }) => id}
            >
              {(item) => <ItemListRow item={item} onDelete={mayChangeItems ? deleteItem : undefined} />}
            </VirtualRows>
          )}
        </Column>
      </Columns>
      <BottomSheet open={isAdding} onClose={() => setAdding(false)} title="acc.new">
        <ItemForm
          onDone={(item, createdItems = [item]) => {
            // `createdItems` falls back to the one item, so a caller that created a single item
            // may omit it.
            setAdding(false)
            if (createdItems.length < 2) return navigate(`/accessories/${item.id}`)
            // Several new variants share a name, so the list shows them together. Each filter has
            // to be cleared first, or it could hide some of them: three colours of "Cable" end up
            // as the stock tab, no brand, grade or category, and a search for "Cable".
            setTab('stock')
            setFilters({ brand: '', grade: '', onlyOutOfStock: false })
            // This changes only `category` in the URL, which isn't part of the key, so the list
            // stays mounted and keeps the search set next.
            onClearCategory()
            setSearch(item.name)
          }}
        />
      </BottomSheet>
    </>
  )
}

interface FilterProps extends Pick<ListProps, 'category' | 'onClearCategory'> {
  value: Filters
  /**
   * Receives only the changed fields; the parent merges them over the current filters.
   */
  onChange: (changes: Partial<Filters>) => void
}

/**
 * Shows the active filters as badges, and the choices in a panel that opens below them. The filter
 * chip stays highlighted while the panel is closed if a brand, a grade or the out-of-stock filter
 * is set. The category has no choice in the panel; it can only be removed.
 */
function ItemFilters({ value, onChange, category, onClearCategory }: FilterProps) {
  const { brand, grade, onlyOutOfStock } = value
  const navigate = useNavigate()
  const maySeeReports = useIsOwnerOrManager()
  // Until the options have loaded, both lists are empty and the panel offers just "all brands" and
  // "all grades".
  const { brands = [], grades = [] } = useItemOptions().data ?? {}
  // Local state, so the panel is closed again after a visit to the pending tab, which unmounts
  // this component. The filters survive because the parent holds them.
  const [isOpen, setOpen] = useState(false)
  // In the panel, tapping the selected brand or grade again sends an empty string and so clears
  // it.
  return (
    <>
      <div className="flex flex-wrap items-center gap-1.5">
        <ChoiceChips
          help="items.filters"
          options={[{ value: true, text: 'acc.filters', icon: <SlidersHorizontal size={16} /> }]}
          value={isOpen || Boolean(brand || grade || onlyOutOfStock)}
          onChange={() => setOpen(!isOpen)}
        />
        {maySeeReports && (
          <span className="inline-flex items-center">
            <ChipButton
              icon={<ChartColumn size={16} />}
              text="acc.reports"
              onClick={() => navigate('/accessories/reports')}
            />
            <HelpButton term="items.reportsLink" />
          </span>
        )}
        {brand && <Badge tone="ink" text={{ en: brand }} />}
        {grade && <Badge tone="ink" text={gradeLabel(grade)} />}
        {onlyOutOfStock && <Badge tone="ink" text="acc.outOfStock" />}
        {category && <FilterChip text={itemKindLabel(category)} onRemove={onClearCategory} />}
      </div>
      {isOpen && (
        <div className="card space-y-4 p-4">
          <ChoiceChips
            label="acc.brand"
            help="items.brand"
            options={[
              { value: '', text: 'acc.allBrands' },
              ...brands.map((name) => ({ value: name, text: { en: name } })),
            ]}
            value={brand}
            onChange={(tappedValue) => onChange({ brand: tappedValue === brand ? '' : tappedValue })}
          />
          <ChoiceChips
            label="acc.grade"
            help="items.grade"
            options={[
              { value: '', text: 'acc.allGrades' },
              ...grades
                .filter((itemGrade) => itemGrade !== 'unspecified')
                .map((itemGrade) => ({ value: itemGrade, text: gradeLabel(itemGrade) })),
            ]}
            value={grade}
            onChange={(tappedValue) => onChange({ grade: tappedValue === grade ? '' : tappedValue })}
          />
          <ChoiceChips
            help="items.outOfStock"
            options={[{ value: true, text: 'acc.outOfStock' }]}
            value={onlyOutOfStock}
            onChange={() => onChange({ onlyOutOfStock: !onlyOutOfStock })}
          />
        </div>
      )}
    </>
  )
}

// Memoized, so that scrolling through thousands of items renders each row only once.
const ItemListRow = memo(
  ({ item, onDelete }: { item: ItemRow; onDelete: ((id: string) => Promise<unknown>) | undefined }) => {
    // The row builds its handlers from `item.id` itself. If the list passed a new closure for each
    // row, the memo's comparison of props would fail on each render.
    const navigate = useNavigate()
    const { pick } = useUiLanguage()
    // The figure is the available quantity, but its alarm colour depends on `qty`: 0 is shown
    // normally, and -1 as alarming. Without `onDelete` the row loses its edit action too, not just
    // the delete action.
    return (
      <ListRow
        wrap
        title={
          <>
            <ItemName item={item} /> {item.grade !== 'unspecified' && <Badge text={gradeLabel(item.grade)} />}
          </>
        }
        sub={
          <>
            <DotSeparated>
              <span className="number">{item.sku}</span>
              {listItemFacts(item, pick)}
            </DotSeparated>{' '}
            {item.location && <Badge text={{ en: item.location }} />} <LowStockBadge item={item} />
          </>
        }
        right={
          <FigureAndAmount
            figure={formatNumber(availableQty(item))}
            isAlarming={item.qty < 0}
            amount={item.price}
          />
        }
        onClick={() => navigate(`/accessories/${item.id}`)}
        actions={
          onDelete && (
            <RowActions
              editTo={`/accessories/${item.id}?edit=1`}
              warn="accessory"
              name={itemTitle(item, pick)}
              canDelete
              onDelete={() => onDelete(item.id)}
            />
          )
        }
      />
    )
  },
)
