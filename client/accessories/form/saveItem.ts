import { useState } from 'react'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import type { VariantAttribute } from '../../../contract/accessories/values.ts'
import { useEntry } from '../../foundation/connection/entries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { changedFields } from '../../foundation/mergeChanges.ts'
import { type ChosenVariant, variantsPayload } from './VariantsEditor.tsx'
import { type ItemFormValues, itemFormValues, itemPayload } from './values.ts'

/** An item that the form has saved. `qty` and `cost` of one piece: what the user typed about its purchase. */
export interface SavedItem {
  item: AccessoryItem
  qty?: string | undefined
  cost?: string | undefined
}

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
  onSaved: (savedItems: SavedItem[]) => void,
) {
  const [initialRequest] = useState(() => itemPayload(itemFormValues(item)))
  const entry = useEntry()
  const create = useShopMutation('POST', () => '/api/v1/accessories', { entry })
  const createMany = useShopMutation('POST', () => '/api/v1/accessories/with-variants', { entry })
  const edit = useShopMutation('PATCH', () => `/api/v1/accessories/${item!.id}`)
  const { opening_qty: qty, opening_cost: cost } = values

  function describePurchase(created: AccessoryItem): SavedItem {
    if (!isBuying) return { item: created }
    const typedQty = variants.find(({ label }) => label === created.variant)?.qty ?? qty
    return { item: created, qty: Number(typedQty) > 0 ? typedQty : undefined, cost: cost || undefined }
  }

  function save() {
    const payload = itemPayload(values)
    if (item)
      return edit.mutate(changedFields(payload, initialRequest), {
        onSuccess: (saved) => onSaved([{ item: saved }]),
      })
    const request = {
      ...payload,
      name_ur: null,
      opening_qty: isBuying || variants.length ? 0 : Number(qty),
      opening_cost: isBuying ? 0 : Number(cost),
    }
    if (!variants.length)
      return create.mutate(request, { onSuccess: (created) => onSaved([describePurchase(created)]) })
    const variantsToSave = isBuying ? variants.map(({ label }) => ({ label, qty: '' })) : variants
    createMany.mutate(
      { ...request, variant_by: variantAttribute, variants: variantsPayload(variantsToSave) },
      { onSuccess: (created) => onSaved(created.map(describePurchase)) },
    )
  }

  return { save, mutation: item ? edit : variants.length ? createMany : create }
}
