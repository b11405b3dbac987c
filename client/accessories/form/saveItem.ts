import { useState } from 'react'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import type { VariantAttribute } from '../../../contract/accessories/values.ts'
import { useEntry } from '../../foundation/connection/entries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { changedFields } from '../../foundation/mergeChanges.ts'
import { type ChosenVariant, toVariantsRequest } from './VariantsEditor.tsx'
import { type ItemFormValues, itemFormValues, itemPayload } from './values.ts'

/**
 * What the user typed about the purchase of new items. `qty`: the quantity of each item, by its id. `cost`: the cost of one
 * piece.
 */
export interface BoughtInfo {
  qty: Record<string, string>
  cost: string
}

/** Receives the saved item. `createdItems`: the created items, if the user has created one for each colour or size. */
export type OnItemSaved = (
  item: AccessoryItem,
  createdItems?: AccessoryItem[],
  typedPurchase?: BoughtInfo,
) => void

interface TypedItem {
  values: ItemFormValues
  /** The chosen colours or sizes. Each becomes an item of its own. */
  variants: ChosenVariant[]
  variantAttribute: VariantAttribute
  /** The pieces are added to a purchase, and not to the opening stock. */
  isBuying: boolean
}

/** Saves the changes of `item`. Without one, creates a new item, or one for each chosen colour or size. */
export function useSaveItem(
  item: AccessoryItem | undefined,
  { values, variants, variantAttribute, isBuying }: TypedItem,
  onSaved: OnItemSaved,
) {
  const [initialRequest] = useState(() => itemPayload(itemFormValues(item)))
  const entry = useEntry()
  const createItem = useShopMutation('POST', () => '/api/v1/accessories', { entry })
  const createVariants = useShopMutation('POST', () => '/api/v1/accessories/with-variants', { entry })
  const changeItem = useShopMutation('PATCH', () => `/api/v1/accessories/${item!.id}`)
  const { opening_qty: qty, opening_cost: cost } = values

  function describePurchase(createdItems: AccessoryItem[]): BoughtInfo | undefined {
    if (!isBuying) return
    const findTypedQty = ({ variant }: AccessoryItem) =>
      variants.find(({ label }) => label === variant)?.qty ?? qty
    return {
      qty: Object.fromEntries(createdItems.map((createdItem) => [createdItem.id, findTypedQty(createdItem)])),
      cost,
    }
  }

  function save() {
    const payload = itemPayload(values)
    if (item)
      return changeItem.mutate(changedFields(payload, initialRequest), {
        onSuccess: (savedItem) => onSaved(savedItem),
      })
    const request = {
      ...payload,
      name_ur: null,
      opening_qty: isBuying || variants.length ? 0 : Number(qty),
      opening_cost: isBuying ? 0 : Number(cost),
    }
    if (!variants.length)
      return createItem.mutate(request, {
        onSuccess: (created) => onSaved(created, undefined, describePurchase([created])),
      })
    const variantsToSave = isBuying ? variants.map(({ label }) => ({ label, qty: '' })) : variants
    createVariants.mutate(
      { ...request, variant_by: variantAttribute, variants: toVariantsRequest(variantsToSave) },
      { onSuccess: (created) => onSaved(created[0]!, created, describePurchase(created)) },
    )
  }

  return { save, mutation: item ? changeItem : variants.length ? createVariants : createItem }
}
