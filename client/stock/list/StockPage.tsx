/*
 * Shows the stock screen and ties its parts together: search, filters, the list of units, the
 * header buttons and two sheets. One result of `useMatchingUnits` holds the search, the filters
 * and the rows, and the controls, the list and the export path all take it from there, so they
 * can't disagree. The selection of units lives beside it in `Stock`: once it is defined, the
 * header, the list and the selection bar work in selecting mode, and the parts about accessories
 * disappear. Taps on units come back as callbacks that either navigate or change the selection.
 */
import { Plus, ScanSearch, Tag } from 'lucide-react'
import { useCallback, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { shopKey } from '../../foundation/connection/queries.ts'
import { useStockStatusQuery } from '../../foundation/connection/reads.ts'
import { useSession } from '../../foundation/connection/session.ts'
import {
  BottomSheet,
  EmptyNote,
  InlineButton,
  LoadState,
  Notice,
  PageHeader,
  SearchBox,
  SquareButton,
  tints,
  toggleValue,
} from '../../foundation/kit/index.ts'
import { useBarcodeScan, useOpenScannedCode } from '../../foundation/scan/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { countFilters, maxListedUnits, stockExportPath } from './filters.ts'
import { ImeiLookupSheet } from './ImeiLookupSheet.tsx'
import { type MatchingUnits, useMatchingUnits } from './matchingUnits.ts'
import { NoUnitsNote } from './NoUnitsNote.tsx'
import { MatchingItems, MatchingPeople, UnitsOutsideFilters } from './OtherMatches.tsx'
import { ReportsSheet } from './ReportsSheet.tsx'
import { SelectionBar } from './SelectionBar.tsx'
import { StockControls } from './StockControls.tsx'
import { ItemsStockCard } from './StockStatusCards.tsx'
import { StockUnits, type StockUnitsProps } from './StockViews.tsx'
import { useViewChoices } from './viewChoices.tsx'

export function StockPage() {
  const activeShopId = useSession(shopKey)
  // The query string is part of the key too, so a link to this page with other parameters mounts
  // `Stock` afresh. For the same reason, code below that writes to the query string also drops the
  // selection and closes an open sheet.
  const [searchParams] = useSearchParams()
  // The `key` clears the filters and the selected units when the user switches to another shop.
  return <Stock key={`${activeShopId} ${searchParams}`} searchParams={searchParams} />
}

function Stock({ searchParams }: { searchParams: URLSearchParams }) {
  const navigate = useNavigate()
  const stockSearch = useMatchingUnits(searchParams)
  const { search, setSearch, q, rows, units } = stockSearch
  const viewChoices = useViewChoices()
  const { view, fields } = viewChoices
  // `undefined` means that the user isn't selecting, and an empty array means selecting with
  // nothing picked yet. Test it for `undefined` or for truthiness, not by its length, or the mode
  // would end as soon as the last unit is unpicked.
  const [selectedIds, setSelectedIds] = useState<string[]>()
  // One state serves both sheets, so that opening one closes the other.
  const [sheet, setSheet] = useState<'reports' | 'imei'>()
  const closeSheet = () => setSheet(undefined)

  // These functions must stay the same between renders, because the rows in StockViews.tsx are
  // memoized and would otherwise all render again on each keystroke or tick. `onSelect` reads the
  // current ids from the updater's argument, so it needs no dependency on `selectedIds`.
  const unitActions = {
    onOpen: useCallback((id: string) => void navigate(`/stock/${id}`), [navigate]),
    onSell: useCallback((id: string) => void navigate(`/sale/new?device=${id}`), [navigate]),
    onSelect: useCallback((id: string) => setSelectedIds((ids = []) => toggleValue(ids, id)), []),
  }
  // A code that reaches this callback goes into the search box, and so filters the list just like
  // typed text.
  useBarcodeScan(useOpenScannedCode(({ code }) => setSearch(code)))

  // A list of exactly `maxListedUnits` units already counts as cut. "Select all" takes the ids
  // from `rows`, and falls back to an empty selection while they are loading. After a
  // reclassification the selection is emptied but not set to `undefined`, so the user can go on
  // picking. The export path is built only while the reports sheet is open, from the current
  // query, columns and order.
  return (
    <div className="flex flex-col gap-1.5 wide:gap-3 max-wide:[&>header]:mb-0">
      <StockHeader
        isSelecting={selectedIds !== undefined}
        onToggleSelecting={(isSelecting) => setSelectedIds(isSelecting ? [] : undefined)}
        onImeiLookup={() => setSheet('imei')}
      />
      <SearchBox
        scan
        value={search}
        onChange={setSearch}
        placeholder="stock.searchPlaceholder"
        help="stock.search"
      />
      {stockSearch.modelId && (
        <ModelChip name={searchParams.get('model') ?? ''} onClear={stockSearch.showAllModels} />
      )}
      <StockControls
        stockSearch={stockSearch}
        viewChoices={viewChoices}
        onReports={() => setSheet('reports')}
      />
      <MatchingPeople q={q} />
      {units && units.length >= maxListedUnits && <ListTruncatedNote />}
      <UnitList
        stockSearch={stockSearch}
        view={view}
        fields={fields}
        selectedIds={selectedIds}
        {...unitActions}
      />
      {!selectedIds && <MatchingItems q={q} />}
      {!stockSearch.filters.kind && !selectedIds && <ItemsStockCard />}
      <SelectionBar
        selectedIds={selectedIds}
        onSelectAll={() => setSelectedIds(rows?.map(({ id }) => id) ?? [])}
        onReclassified={() => setSelectedIds([])}
      />

      {sheet === 'reports' && (
        <ReportsSheet
          path={stockExportPath(stockSearch.listQuery, fields, stockSearch.columnSort)}
          onClose={closeSheet}
        />
      )}
      <BottomSheet open={sheet === 'imei'} onClose={closeSheet} title="stock.imeiLookup">
        <ImeiLookupSheet
          onOpenDevice={unitActions.onOpen}
          onBuy={(imei) => navigate(`/purchase/new?imei=${imei}`)}
        />
      </BottomSheet>
    </div>
  )
}

interface HeaderProps {
  /** The user is selecting units, to print their stickers. */
  isSelecting: boolean
  /**
   * Receives the wanted state, not the current one. Passing `false` discards the picked units.
   */
  onToggleSelecting: (isSelecting: boolean) => void
  onImeiLookup: () => void
}

function StockHeader({ isSelecting, onToggleSelecting, onImeiLookup }: HeaderProps) {
  const navigate = useNavigate()
  return (
    <PageHeader
      title="stock.title"
      back={false}
      help="stock.page"
      right={
        <>
          <SquareButton
            icon={<Tag size={20} />}
            text="label.many"
            isSwitchedOn={isSelecting}
            onClick={() => onToggleSelecting(!isSelecting)}
          />
          <SquareButton icon={<ScanSearch size={20} />} text="stock.imeiLookup" onClick={onImeiLookup} />
          <SquareButton
            icon={<Plus size={20} />}
            text="counter.addStock"
            tone={tints.buy}
            onClick={() => navigate('/purchase/new')}
          />
        </>
      }
    />
  )
}

/**
 * Leaves out the three props that `UnitList` takes from `stockSearch` itself, so a caller can't
 * pass rows and an order that don't belong together.
 */
type UnitListProps = Omit<StockUnitsProps, 'rows' | 'columnSort' | 'onSort'> & { stockSearch: MatchingUnits }

/** The units that match, or what to do if there are none. */
function UnitList({ stockSearch, ...viewProps }: UnitListProps) {
  const { rows, q, filters, modelId, columnSort, setColumnSort } = stockSearch
  // The status cards are above the list. Show the list after them, so that no unit moves under the user's finger.
  const { isLoading: isLoadingCards } = useStockStatusQuery(filters.kind)
  // Missing rows can mean loading or failure, and `LoadState` gets the error and the retry for
  // both. Rows that are ready are held back while the cards load.
  if (!rows || isLoadingCards) return <LoadState error={stockSearch.error} retry={stockSearch.refetch} />
  if (!rows.length) {
    if (q) return <UnitsOutsideFilters q={q} />
    // The page begins with "In stock" selected, so this alone is no search: tell a new shop how to start.
    const initialFilterCount = Number(filters.selection.status.includes('in_stock'))
    // With "In stock" selected, `initialFilterCount` is 1, so `countFilters` must exceed 1 to
    // count as filtering. Without it the limit is 0, and any counted filter is enough. A kind, a
    // model or a card's mode counts on its own.
    const isFiltered = filters.kind || modelId || filters.mode || countFilters(filters) > initialFilterCount
    return isFiltered ? (
      <EmptyNote text="common.nothingFound" />
    ) : (
      <NoUnitsNote text="stock.noDevices" isFetching={stockSearch.isFetching} />
    )
  }
  return <StockUnits rows={rows} columnSort={columnSort} onSort={setColumnSort} {...viewProps} />
}

/**
 * The name comes from the query string, while `modelId` decides whether the chip appears, so the
 * name can be empty. `bdi` keeps a name in Latin script from reordering the colon and the label in
 * a right-to-left line.
 */
function ModelChip({ name, onClear }: { name: string; onClear: () => void }) {
  const { pick, cls } = useUiLanguage()
  return (
    <div
      className={`flex items-center justify-between gap-3 rounded-control px-4 font-semibold ${tints.stock} ${cls('md')}`}
    >
      <span>
        {pick('stock.modelOnly')}: <bdi>{name}</bdi>
      </span>
      <InlineButton text="stock.modelClear" tone="shrink-0" onClick={onClear} />
    </div>
  )
}

function ListTruncatedNote() {
  const { pick } = useUiLanguage()
  return <Notice testid="list-cut">{fillIn(pick('stock.listCut'), { n: maxListedUnits })}</Notice>
}
