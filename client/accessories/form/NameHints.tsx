/*
 * Looks up two kinds of hints while a name is typed: entries of the built-in list, and items of
 * the shop that resemble the typed one. Both wait for a pause in typing, pass null instead of a
 * path when there is nothing to search, and render nothing without results. Only a library hit
 * leads back into the form, through onPick. The similar items are just shown and don't stop the
 * user from saving.
 */
import { Plus } from 'lucide-react'
import type { LibraryItem } from '../../../contract/accessories/variants.ts'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import { Badge, CardList, DotSeparated, ListRow, Notice, Section } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { itemKindLabel } from '../record.ts'

/* Suggestions while the name of an item is typed. They are only a help, so errors aren't shown. */

interface HitsProps {
  text: string
  /** The suggestion that the user has already chosen. It isn't searched again. */
  chosenName?: string | undefined
  /**
   * Receives the whole suggestion, because the form also needs its kind and variants.
   */
  onPick: (hit: LibraryItem) => void
}

/** Suggests items from the built-in list of common items. `have`: the shop already has this item. */
export function ItemLibraryHits({ text, chosenName, onPick }: HitsProps) {
  const { pick } = useUiLanguage()
  const search = text.trim()
  // Searches from 2 characters on. After a pick the typed name equals chosenName, so the search
  // becomes empty and the list closes. One more letter makes them differ and starts the search
  // again.
  const q = useDebouncedText(search.length >= 2 && search !== chosenName ? search : '', 250)
  const { data: suggestions } = useShopQuery(
    q ? `/api/v1/accessories/library${queryString({ q, limit: 12 })}` : null,
    { search: true },
  )
  // Also checks the search text, so that no results are shown once the name is too short or
  // already chosen.
  if (!q || !suggestions?.length) return null
  // Lists at most 4 variants: of 6, the first 4 appear, followed by an ellipsis. The badge is only
  // information, and an item that the shop already has can still be picked.
  return (
    <Section title="lib.title" help="items.library">
      <div className="max-h-64 overflow-y-auto rounded-card">
        <CardList>
          {suggestions.map((suggestion) => (
            <ListRow
              key={suggestion.name}
              wrap
              title={suggestion.name}
              sub={
                <DotSeparated>
                  {pick(itemKindLabel(suggestion.kind))}
                  {suggestion.variants.slice(0, 4).join(', ') + (suggestion.variants.length > 4 ? ' …' : '')}
                </DotSeparated>
              }
              right={
                suggestion.have ? (
                  <Badge text="lib.have" tone="ok" />
                ) : (
                  <Plus size={20} className="text-emerald-deep" />
                )
              }
              onClick={() => onPick(suggestion)}
            />
          ))}
        </CardList>
      </div>
    </Section>
  )
}

/** Shows similar items of the shop, so that the same charger isn't entered twice. */
export function SimilarItems({ name, brand, color }: Record<'name' | 'brand' | 'color', string>) {
  const typedFields = { name: name.trim(), brand: brand.trim(), color: color.trim() }
  // Needs 3 characters in the name, and brand or colour alone don't start a search. The three
  // fields are joined into one text, so a change in any of them restarts the same delay.
  const query = useDebouncedText(typedFields.name.length >= 3 ? queryString(typedFields) : '', 350)
  // The path already contains the question mark, so slice(1) drops the one that the query string
  // begins with.
  const { data: similarItems } = useShopQuery(
    query ? `/api/v1/accessories/similar?${query.slice(1)}` : null,
    {
      search: true,
    },
  )
  if (!query || !similarItems?.length) return null
  return (
    <Notice title="acc.similar" tone="payable" help="items.similar">
      {similarItems.map((item) => (
        <div key={item.id} className="flex justify-between gap-3 text-sm text-ink">
          <span className="min-w-0">
            <DotSeparated>
              {item.name}
              {item.brand}
              {item.color}
            </DotSeparated>
          </span>
          <span className="number shrink-0">{`${item.sku} · ${formatNumber(item.qty)}`}</span>
        </div>
      ))}
    </Notice>
  )
}
