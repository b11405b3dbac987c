import { Plus, ScanSearch, Tag } from 'lucide-react'
import { useCallback, useMemo, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { Device } from '../../../contract/stock/devices.ts'
import { shopKey } from '../../foundation/connection/queries.ts'
import { useDevicesQuery, useStockStatusQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager, useSession, useTradeLines } from '../../foundation/connection/session.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { formatMoney, formatWhole } from '../../foundation/format/index.ts'
import { useHistoryState } from '../../foundation/historyState.ts'
import {
  BottomSheet,
  EmptyNote,
  HelpButton,
  InlineButton,
  LoadState,
  Notice,
  PageHeader,
  SearchBox,
  SquareButton,
  tints,
  toggleValue,
} from '../../foundation/kit/index.ts'
import { useIsWideScreen } from '../../foundation/look/wideScreen.ts'
import { useOnlyMatch } from '../../foundation/onlyMatch.ts'
import { useBarcodeScan, useOpenScannedCode } from '../../foundation/scan/index.ts'
import { fillIn, useLanguage } from '../../foundation/text/translator.ts'
import { pickFrom, useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type ColumnSort, sortByColumn, sumPrices } from './columns.ts'
import { FilterBar } from './FilterBar.tsx'
import {
  countFilters,
  deviceListFilter,
  filterAndSortUnits,
  maxListedUnits,
  stockExportPath,
  useStockFilters,
} from './filters.ts'
import { ImeiLookupSheet } from './ImeiLookupSheet.tsx'
import { NoUnitsNote } from './NoUnitsNote.tsx'
import { MatchingPeople, OtherMatches, useMatchingPeople } from './OtherMatches.tsx'
import { ReportsSheet } from './ReportsSheet.tsx'
import { SelectionBar } from './SelectionBar.tsx'
import { type DeviceKind, StockKindChips } from './StockKindChips.tsx'
import { ItemsStockCard, StockStatusCards } from './StockStatusCards.tsx'
import { StockUnits } from './StockViews.tsx'
import { StockFieldsPicker, StockViewSwitch, useViewChoices } from './viewChoices.tsx'

export function StockPage() {
  const shop = useSession(shopKey)
  const [searchParams] = useSearchParams()
  // The `key` clears the filters and the selected units when the user switches to another shop.
  return <Stock key={`${shop} ${searchParams}`} searchParams={searchParams} />
}

function Stock({ searchParams }: { searchParams: URLSearchParams }) {
  const navigate = useNavigate()
  const language = useLanguage()
  const canSeeCost = useIsOwnerOrManager()
  const { mobiles } = useTradeLines()
  const [search, setSearch] = useHistoryState('q', searchParams.get('q') ?? '')
  const [modelId, setModelId] = useHistoryState('model', searchParams.get('model_id') || undefined)
  const [filters, changeFilters] = useStockFilters(searchParams)
  const { view, fields, chooseView, chooseFields } = useViewChoices()
  const isWide = useIsWideScreen()
  const [columnSort, setColumnSort] = useState<ColumnSort | null>(null)
  const [selectedIds, setSelectedIds] = useState<string[]>()
  const [sheet, setSheet] = useState<'reports' | 'imei'>()
  const closeSheet = () => setSheet(undefined)

  const q = useDebouncedText(search)
  const listQuery = { ...filters, q, modelId, canSeeCost }
  const {
    data: units,
    error,
    refetch,
    isFetching,
    isPlaceholderData,
  } = useDevicesQuery(deviceListFilter(listQuery))
  const { sel: selection, sort, kind, mode } = filters
  const rows = useMemo(
    () =>
      units &&
      sortByColumn(filterAndSortUnits(units, { sel: selection, sort, q }), columnSort, (text) =>
        pickFrom(language, text),
      ),
    [units, selection, sort, q, columnSort, language],
  )

  const controls = {
    fields,
    selectedIds,
    onOpen: useCallback((id: string) => void navigate(`/stock/${id}`), [navigate]),
    onSell: useCallback((id: string) => void navigate(`/sale/new?device=${id}`), [navigate]),
    onSelect: useCallback((id: string) => setSelectedIds((ids = []) => toggleValue(ids, id)), []),
  }
  useBarcodeScan(useOpenScannedCode(({ code }) => setSearch(code)))

  const people = useMatchingPeople(q)
  const openOnlyMatch = useOnlyMatch({
    search,
    // Enter opens the only search result. Count people as results, too: if the user types a dealer's name, Enter must not open
    // the one phone that was bought from him.
    rows: rows && [
      ...people.matches.map(({ id }) => `/parties/${id}`),
      ...rows.map(({ id }) => `/stock/${id}`),
    ],
    isSettled: q === search && !isPlaceholderData && people.isSettled,
    onTake: (page) => navigate(page),
  })

  // At a desk the status cards are above the list. Show the list after them, so that no unit moves under the mouse.
  const { isLoading: isLoadingCards } = useStockStatusQuery(kind, isWide)

  const kindChips = <StockKindChips value={kind} onChange={(kind) => changeFilters({ kind })} />
  const statusCards = <StockStatusCards kind={kind} mode={mode} onMode={(mode) => changeFilters({ mode })} />
  const filterBarProps = {
    filters,
    onChange: changeFilters,
    canSeeCost,
    units,
    visibleCount: rows?.length,
    showsOneModel: modelId !== undefined,
    onReports: () => setSheet('reports'),
  }
  const viewControls = (
    <>
      {/*
       * On a phone, this line scrolls sideways. Put the columns button first, so that the edge of the screen doesn't cut through
       * the chosen view.
       */}
      <div className="flex items-center gap-1 max-wide:flex-row-reverse max-wide:gap-2 wide:w-md">
        <StockViewSwitch value={view} onChange={chooseView} />
        <StockFieldsPicker value={fields} onChange={chooseFields} />
      </div>
      {rows && <ListSummary rows={rows} kind={kind} canSeeCost={canSeeCost} />}
    </>
  )

  function renderList() {
    if (!rows || isLoadingCards) return <LoadState error={error} retry={refetch} />
    if (!rows.length) {
      if (q) return <OtherMatches q={q} pageGoods="units" />
      const isFiltered = kind || modelId || mode || countFilters(filters) > 0
      return isFiltered ? <EmptyNote text="common.nothingFound" /> : <NoUnitsNote isFetching={isFetching} />
    }
    return (
      <>
        <StockUnits view={view} rows={rows} columnSort={columnSort} onSort={setColumnSort} {...controls} />
        {q && !selectedIds && <OtherMatches q={q} pageGoods="units" isAfterList />}
      </>
    )
  }

  return (
    <div className="flex flex-col gap-1.5 wide:gap-3 max-wide:[&>header]:mb-0">
      <PageHeader
        title="stock.title"
        back={false}
        help="stock.page"
        right={
          <>
            <SquareButton
              icon={<Tag size={20} />}
              text="label.many"
              pressed={Boolean(selectedIds)}
              onClick={() => setSelectedIds(selectedIds ? undefined : [])}
            />
            {mobiles && (
              <SquareButton
                icon={<ScanSearch size={20} />}
                text="stock.imeiLookup"
                onClick={() => setSheet('imei')}
              />
            )}
            <SquareButton
              icon={<Plus size={20} />}
              text="counter.addStock"
              tone={tints.buy}
              onClick={() => navigate('/purchase/new')}
            />
          </>
        }
      />
      <SearchBox
        scan
        value={search}
        onChange={setSearch}
        placeholder="stock.searchPlaceholder"
        help="stock.search"
        onTake={openOnlyMatch}
      />
      {modelId && <ModelChip name={searchParams.get('model') ?? ''} onClear={() => setModelId(undefined)} />}
      {/* During a search, show the results first on a phone. */}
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
      <MatchingPeople q={q} />
      {units && units.length >= maxListedUnits && <ListTruncatedNote />}
      {renderList()}
      {!kind && !selectedIds && <ItemsStockCard />}
      <SelectionBar
        selectedIds={selectedIds}
        onSelectAll={() => setSelectedIds(rows?.map(({ id }) => id) ?? [])}
        onRetyped={() => setSelectedIds([])}
      />

      {sheet === 'reports' && (
        <ReportsSheet path={stockExportPath(listQuery, fields, columnSort)} onClose={closeSheet} />
      )}
      <BottomSheet open={sheet === 'imei'} onClose={closeSheet} title="stock.imeiLookup">
        <ImeiLookupSheet
          onOpenDevice={controls.onOpen}
          onBuy={(imei) => navigate(`/purchase/new?imei=${imei}`)}
        />
      </BottomSheet>
    </div>
  )
}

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

function ListSummary({ rows, kind, canSeeCost }: { rows: Device[]; kind: DeviceKind; canSeeCost: boolean }) {
  const { pick, cls } = useUiLanguage()
  const countedKind = kind || (rows.length === 1 ? rows[0]!.category : 'all')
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
        {fillIn(pick(`stock.countBy.${countedKind}`), { n: formatWhole(rows.length) })}
      </b>
      <span className="wide:order-last">
        <HelpButton term="stock.card" size="sm" />
      </span>
      {renderTotal(pick('sfx.askingTotal'), sumPrices(rows, 'asking_price'))}
      {canSeeCost && renderTotal(pick('sfx.costTotal'), sumPrices(rows, 'cost_price'))}
    </div>
  )
}

function ListTruncatedNote() {
  const { pick } = useUiLanguage()
  return <Notice testid="list-cut">{fillIn(pick('stock.listCut'), { n: maxListedUnits })}</Notice>
}
