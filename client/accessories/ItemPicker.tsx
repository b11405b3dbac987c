import { Plus, Watch } from 'lucide-react'
import { useState } from 'react'
import type { AccessoryItem, ItemRow } from '../../contract/accessories/items.ts'
import type { LibraryItem } from '../../contract/accessories/variants.ts'
import { isOnline } from '../foundation/connection/online.ts'
import { activeShopKey, queryString, useShopQuery } from '../foundation/connection/queries.ts'
import { queryCache } from '../foundation/connection/queryCache.ts'
import { useDebouncedText } from '../foundation/debouncedText.ts'
import { formatNumber } from '../foundation/format/index.ts'
import {
  Button,
  CardList,
  DotSeparated,
  EmptyNote,
  HelpBefore,
  ListRow,
  LoadMoreOnScroll,
  LoadState,
  MoneyAmount,
  SearchBox,
  Tabs,
  Text,
} from '../foundation/kit/index.ts'
import { useBarcodeScan } from '../foundation/scan/index.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { ItemForm } from './form/ItemForm.tsx'
import { ItemLibraryHits } from './form/NameHints.tsx'
import type { BoughtInfo } from './form/saveItem.ts'
import { ItemName, listItemFacts } from './ItemLines.tsx'
import { allItemsPath, availableQty, itemKindLabel, searchItems, useItemKinds } from './record.ts'

interface Props {
  /** `buy`: also searches the built-in list of common items, and can create new items. */
  mode: 'buy' | 'sell'
  /** Allows choosing items that are out of stock, because some shops sell goods before they enter them. */
  allowOutOfStock?: boolean
  /** A scanned code that no item has yet. The picker then opens with the form for a new item. */
  scannedCode?: string | undefined
  /** A scanned code that several items have. The picker lists them, and further scans go to the page. */
  sharedCode?: string | undefined
  /**
   * Called once for each chosen or created item. `typedQtyAndCost`: the quantity and cost that the user typed while creating the
   * item.
   */
  onPick: (item: ItemRow, typedQtyAndCost?: { qty: string | undefined; cost: string | undefined }) => void
}

const rowsPerPage = 40

/** Chooses an item for a sale, a purchase or a transfer. The caller shows the picker in a sheet, and closes the sheet. */
export function ItemPicker({
  mode,
  allowOutOfStock = false,
  scannedCode: initialCode,
  sharedCode,
  onPick,
}: Props) {
  const isBuying = mode === 'buy'
  const [search, setSearch] = useState(sharedCode ?? '')
  const [scannedCode, setScannedCode] = useState(initialCode)
  const [kind, setKind] = useState('')
  const [newItemForm, setNewItemForm] = useState<{ libraryItem?: LibraryItem } | undefined>(
    initialCode ? {} : undefined,
  )
  const [visibleCount, setVisibleCount] = useState(rowsPerPage)
  const kinds = useItemKinds()
  const { data: rows, error, refetch } = useItemsToPick(mode, useDebouncedText(search.trim()), kind)
  // In the form for a new item, a scan must not stay in a price. `rejectCode` removes it.
  useBarcodeScan(
    newItemForm || sharedCode
      ? undefined
      : (code) => {
          setScannedCode(code)
          setSearch(code)
        },
  )

  function handleCreatedItems(
    firstItem: AccessoryItem,
    createdItems = [firstItem],
    typedPurchase?: BoughtInfo,
  ) {
    const itemsWithQty = createdItems.filter(({ id }) => Number(typedPurchase?.qty[id]) > 0)
    // Several colours were created, but none with a quantity: show them, so that the user picks what he has bought.
    if (createdItems.length > 1 && !itemsWithQty.length) {
      setNewItemForm(undefined)
      setKind('')
      return setSearch(firstItem.name)
    }
    for (const item of itemsWithQty.length ? itemsWithQty : createdItems)
      onPick(item, {
        qty: itemsWithQty.length ? typedPurchase?.qty[item.id] : undefined,
        cost: typedPurchase?.cost || undefined,
      })
  }

  if (newItemForm) {
    return (
      <div className="space-y-10">
        <ItemForm
          isForPurchase
          initialName={search === scannedCode ? '' : search.trim()}
          scannedCode={scannedCode}
          libraryItem={newItemForm.libraryItem}
          onDone={handleCreatedItems}
        />
        <Button
          type="button"
          full
          variant="secondary"
          text="common.back"
          onClick={() => setNewItemForm(undefined)}
        />
      </div>
    )
  }
  return (
    // The minimum height keeps the search field in place while the number of results changes.
    <div className="min-h-[70dvh] space-y-3">
      <SearchBox
        value={search}
        onChange={setSearch}
        placeholder={isBuying ? 'items.searchBuy' : 'items.search'}
        help="stock.itemSearch"
      />
      {isBuying && !search && rows?.length === 0 && <Text text="buy.howto" size="sm" tone="muted" />}
      {(!isBuying || kind || (rows?.length ?? 0) > 8) && (
        <HelpBefore help="stock.itemKinds">
          <Tabs
            options={[
              { value: '', text: 'common.all' },
              ...kinds.map((value) => ({ value, text: itemKindLabel(value) })),
            ]}
            value={kind}
            onChange={setKind}
          />
        </HelpBefore>
      )}
      {isBuying && (
        <>
          <ItemLibraryHits text={search} onPick={(libraryItem) => setNewItemForm({ libraryItem })} />
          <Button
            type="button"
            full
            variant="ghost"
            size="md"
            icon={<Plus size={20} />}
            text="items.new"
            onClick={() => setNewItemForm({})}
          />
        </>
      )}
      {!rows && <LoadState error={error} retry={refetch} />}
      {rows?.length === 0 && (
        <EmptyNote
          text={isBuying ? 'items.noneBuy' : search || kind ? 'common.nothingFound' : 'items.noneSell'}
        />
      )}
      {rows && rows.length > 0 && (
        <ItemRows
          rows={rows.slice(0, visibleCount)}
          mode={mode}
          allowOutOfStock={allowOutOfStock}
          onPick={onPick}
        />
      )}
      {rows && rows.length > visibleCount && (
        <LoadMoreOnScroll
          nextPage={{ load: () => setVisibleCount(visibleCount + rowsPerPage), isBusy: false, error: null }}
        />
      )}
    </div>
  )
}

interface RowsProps extends Pick<Props, 'mode' | 'allowOutOfStock'> {
  rows: ItemRow[]
  onPick: (item: ItemRow) => void
}

function ItemRows({ rows, mode, allowOutOfStock, onPick }: RowsProps) {
  const { pick } = useUiLanguage()
  return (
    <CardList>
      {rows.map((item) => {
        const availableCount = availableQty(item)
        const isOutOfStock = mode === 'sell' && availableCount <= 0
        const stockText = isOutOfStock
          ? pick('items.out')
          : `${pick('items.inStock')} \u2066${formatNumber(availableCount)}\u2069`
        return (
          <ListRow
            key={item.id}
            wrap
            icon={item.category === 'watch' && <Watch size={20} />}
            title={<ItemName item={item} />}
            sub={
              <DotSeparated>
                {listItemFacts(item, pick)}
                <b className={`whitespace-nowrap ${isOutOfStock ? 'text-payable' : 'text-ink'}`}>
                  {stockText}
                </b>
              </DotSeparated>
            }
            right={<MoneyAmount value={item.price} tone={isOutOfStock ? 'muted' : 'ink'} />}
            {...((!isOutOfStock || allowOutOfStock) && { onClick: () => onPick(item) })}
          />
        )
      })}
    </CardList>
  )
}

function useItemsToPick(mode: Props['mode'], q: string, category: string) {
  const saleFilter = { sale_only: mode === 'sell' || undefined }
  const query = queryString({ q, category, ...saleFilter })
  const searchCache = () => {
    const cachedItems = queryCache.getQueryData<ItemRow[]>([activeShopKey(), allItemsPath])
    const offeredItems = cachedItems?.filter(
      (item) => (mode === 'buy' || item.show_in_sale) && (!category || item.category === category),
    )
    return offeredItems && searchItems(offeredItems, q)
  }
  return useShopQuery(`/api/v1/accessories${query}`, {
    search: Boolean(q || category),
    readPlaceholder: () => (isOnline() && q ? undefined : searchCache()),
  })
}
