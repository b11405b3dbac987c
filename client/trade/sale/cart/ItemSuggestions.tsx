import { Package } from 'lucide-react'
import { availableQty, findItemsByCode, itemTitle, searchItems } from '../../../accessories/record.ts'
import { isOnline } from '../../../foundation/connection/online.ts'
import { queryString, useShopQuery } from '../../../foundation/connection/queries.ts'
import { useTradeLines } from '../../../foundation/connection/session.ts'
import { useDebouncedText } from '../../../foundation/debouncedText.ts'
import { ChipButton, Text } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { listCachedItems } from './cachedStock.ts'
import type { PickedItem } from './useCart.ts'

interface Props {
  typedName: string
  allowsNegativeStock: boolean
  onPick: (item: PickedItem) => void
}

/** Suggests the shop's items that match a line of free text. Only an item is subtracted from the stock, free text isn't. */
export function ItemSuggestions({ typedName, allowsNegativeStock, onPick }: Props) {
  const { pick } = useUiLanguage()
  const { accessories: sellsItems } = useTradeLines()
  const name = typedName.trim()
  const q = useDebouncedText(sellsItems && name.length >= 3 ? name : '')
  const query = queryString({ q, sale_only: true })
  const { data = [] } = useShopQuery(q ? `/api/v1/accessories${query}` : null, {
    search: true,
    readPlaceholder: () => (isOnline() ? undefined : searchItems(listCachedItems(), q)),
  })
  // If the text is a scanned code, offer all items that have it.
  const itemsWithCode = findItemsByCode(data, q)
  const suggestedItems = itemsWithCode.length
    ? itemsWithCode
    : data.filter((item) => availableQty(item) > 0 || allowsNegativeStock).slice(0, 3)
  if (!q || !suggestedItems.length) return null
  return (
    <div data-testid="own-items" className="flex flex-wrap gap-2">
      {itemsWithCode.length > 1 && <Text text="barcode.shared" bold className="w-full" />}
      {suggestedItems.map((item) => (
        <ChipButton
          key={item.id}
          icon={<Package size={16} className="shrink-0" />}
          text={{ en: `${itemTitle(item, pick)} · ${pick('items.inStock')} ${availableQty(item)}` }}
          onClick={() => onPick(item)}
        />
      ))}
    </div>
  )
}
