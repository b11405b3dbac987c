/*
 * Offers items of the shop as buttons under a free-text line, so that the user can swap the text
 * for a real item. The typed name is the search text, with the shared code as a fallback, and it
 * is debounced before it reaches the query. Offline, the same text searches the cached items
 * instead. The matches are then narrowed for a typed name, and a tap hands the item to onPick.
 */
import { Package } from 'lucide-react'
import { availableQty, itemTitle, searchItems } from '../../../accessories/record.ts'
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
  /** A scanned code that several items have. Until the user types a name, all of them are suggested. */
  sharedCode: string | undefined
  allowsNegativeStock: boolean
  onPick: (item: PickedItem) => void
}

/** Suggests the shop's items that match a line of free text. Only an item is subtracted from the stock, free text isn't. */
export function ItemSuggestions({ typedName, sharedCode = '', allowsNegativeStock, onPick }: Props) {
  const { pick } = useUiLanguage()
  const { accessories: sellsItems } = useTradeLines()
  const name = typedName.trim()
  const search = name || sharedCode
  // Fewer than three characters give an empty text, which turns the query off: "ca" finds nothing,
  // "cab" searches. The same happens if the shop doesn't trade in accessories.
  const q = useDebouncedText(sellsItems && search.length >= 3 ? search : '')
  const query = queryString({ q, sale_only: true })
  const { data = [] } = useShopQuery(q ? `/api/v1/accessories${query}` : null, {
    search: true,
    // Online this gives no placeholder, so cached stock figures don't appear before the server's
    // answer.
    readPlaceholder: () => (isOnline() ? undefined : searchItems(listCachedItems(), q)),
  })
  // A typed name gives at most three items, and those without stock are dropped unless negative
  // stock is allowed. A shared code keeps all matches, even those out of stock, because the user
  // has to choose between them.
  const suggestedItems = name
    ? data.filter((item) => availableQty(item) > 0 || allowsNegativeStock).slice(0, 3)
    : data
  // This return must stay below the hooks, which React needs to run in the same order on each
  // render.
  if (!q || !suggestedItems.length) return null
  return (
    <div data-testid="own-items" className="flex flex-wrap gap-2">
      {!name && <Text text="barcode.shared" bold className="w-full" />}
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
