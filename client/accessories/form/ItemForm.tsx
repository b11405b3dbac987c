import { ChevronDown, ChevronUp } from 'lucide-react'
import { useState } from 'react'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import type { VariantAttribute } from '../../../contract/accessories/values.ts'
import type { LibraryItem } from '../../../contract/accessories/variants.ts'
import { useEntry } from '../../foundation/connection/entries.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  Alert,
  AmountField,
  BottomBar,
  Button,
  ChipButton,
  ChoiceChips,
  ErrorNote,
  Form,
  focusInvalidField,
  InlineButton,
  NumberField,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { changedFields } from '../../foundation/mergeChanges.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { itemKindLabel } from '../record.ts'
import { ItemKindChips } from './ItemKindChips.tsx'
import { BrandAndQuality, MoreDetails, SideBySide } from './MoreDetails.tsx'
import { ItemLibraryHits, SimilarItems } from './NameHints.tsx'
import { type ChosenVariant, VariantsEditor, variantsPayload } from './VariantsEditor.tsx'
import { fillFromLibrary, type ItemFields, itemFormValues, itemPayload } from './values.ts'

/**
 * What the user typed about the purchase of new items. `qty`: the quantity of each item, by its id. `cost`: the cost of one
 * piece.
 */
export interface BoughtInfo {
  qty: Record<string, string>
  cost: string
}

interface Props {
  /** The item to edit. Absent: a new item. */
  item?: AccessoryItem
  /** True if the form was opened from a purchase. The pieces are then added to that purchase, and not to the opening stock. */
  isFromPurchase?: boolean
  initialName?: string
  /** A scanned code. It is saved with the new item, so that the next scan finds it. */
  scannedCode?: string | undefined
  libraryItem?: LibraryItem | undefined
  /** Called when the item is saved. `all`: the created items, if the user has created one for each colour or size. */
  onDone: (item: AccessoryItem, all?: AccessoryItem[], bought?: BoughtInfo) => void
}

export function ItemForm({
  item,
  isFromPurchase = false,
  initialName,
  scannedCode,
  libraryItem,
  onDone,
}: Props) {
  const { pick } = useUiLanguage()
  const isNew = !item
  const isBuying = isFromPurchase && isNew
  const [values, setValues] = useState(() => {
    const initialValues = itemFormValues(item, initialName)
    if (scannedCode) initialValues.supplier_skus = [{ key: newUuid(), party_id: null, sku: scannedCode }]
    return libraryItem ? fillFromLibrary(initialValues, libraryItem) : initialValues
  })
  const [initialRequest] = useState(() => itemPayload(itemFormValues(item)))
  const [chosenHit, setChosenHit] = useState(libraryItem)
  const [changesKind, setChangesKind] = useState(false)
  const [variantAttribute, setVariantAttribute] = useState<VariantAttribute>(
    libraryItem?.variant_by ?? 'color',
  )
  const [variants, setVariants] = useState<ChosenVariant[]>([])
  const [showsMore, setShowsMore] = useState(false)
  const field: ItemFields['field'] = (name) => ({
    value: values[name],
    onChange: (value) => setValues((previousValues) => ({ ...previousValues, [name]: value })),
  })

  const entry = useEntry()
  const create = useShopMutation('POST', () => '/api/v1/accessories', { entry })
  const createMany = useShopMutation('POST', () => '/api/v1/accessories/with-variants', { entry })
  const edit = useShopMutation('PATCH', () => `/api/v1/accessories/${item!.id}`)
  const write = item ? edit : variants.length ? createMany : create

  function save() {
    if (item)
      return edit.mutate(changedFields(itemPayload(values), initialRequest), {
        onSuccess: (saved) => onDone(saved),
      })
    const { opening_qty: qty, opening_cost: cost } = values
    const request = {
      ...itemPayload(values),
      name_ur: null,
      opening_qty: isBuying || variants.length ? 0 : Number(qty),
      opening_cost: isBuying ? 0 : Number(cost),
    }
    const buildTypedPurchase = (createdItems: AccessoryItem[]) => {
      const findTypedQty = ({ variant }: AccessoryItem) =>
        variants.find(({ label }) => label === variant)?.qty ?? qty
      return isBuying
        ? {
            qty: Object.fromEntries(
              createdItems.map((createdItem) => [createdItem.id, findTypedQty(createdItem)]),
            ),
            cost,
          }
        : undefined
    }
    if (!variants.length)
      return create.mutate(request, {
        onSuccess: (created) => onDone(created, undefined, buildTypedPurchase([created])),
      })
    const variantsToSave = isBuying ? variants.map(({ label }) => ({ label, qty: '' })) : variants
    createMany.mutate(
      { ...request, variant_by: variantAttribute, variants: variantsPayload(variantsToSave) },
      { onSuccess: (created) => onDone(created[0]!, created, buildTypedPurchase(created)) },
    )
  }

  const changeVariantAttribute = (attribute: VariantAttribute) => {
    setVariantAttribute(attribute)
    setVariants([])
  }
  const fillFromHit = (hit: LibraryItem) => {
    setChosenHit(hit)
    changeVariantAttribute(hit.variant_by)
    setValues(fillFromLibrary(values, hit))
  }
  const variantsEditor = (
    <VariantsEditor
      attribute={variantAttribute}
      onAttribute={(attribute) => attribute !== variantAttribute && changeVariantAttribute(attribute)}
      value={variants}
      onChange={setVariants}
      suggestions={chosenHit?.variant_by === variantAttribute ? chosenHit.variants : undefined}
      {...(isBuying && { title: 'buy.s3', qtyLabel: 'var.qtyBought' })}
    />
  )
  const reorderLevelField = (
    <NumberField label="acc.reorder" help="items.reorder" decimals={0} {...field('reorder_level')} />
  )

  return (
    <Form onSubmit={save}>
      {isBuying && <Text text="buy.s1" bold className="-mb-3" />}
      <TextField
        label="acc.name"
        help="items.name"
        placeholder={pick('items.namePh')}
        maxLength={150}
        autoComplete="off"
        autoFocus={isNew && !libraryItem}
        {...field('name')}
      />
      {isNew && <ItemLibraryHits text={values.name} chosenName={chosenHit?.name} onPick={fillFromHit} />}
      {isNew && <SimilarItems name={values.name} brand={values.brand} color={values.color} />}
      {isBuying ? (
        <>
          <Text text="buy.s2" bold className="-mb-2" />
          {chosenHit && !changesKind ? (
            <div className="flex items-center gap-3">
              <ChoiceChips
                options={[{ value: values.category, text: itemKindLabel(values.category) }]}
                value={values.category}
                onChange={() => setChangesKind(true)}
              />
              <InlineButton text="buy.kindChange" onClick={() => setChangesKind(true)} />
            </div>
          ) : (
            <ItemKindChips {...field('category')} />
          )}
          {variantsEditor}
          <Text text="buy.s4" bold className="-mb-3" />
          <SideBySide>
            {!variants.length && (
              <NumberField label="buy.qty" decimals={0} placeholder="1" {...field('opening_qty')} />
            )}
            <AmountField compact label="buy.cost" {...field('opening_cost')} />
            <AmountField compact label="items.sellPrice" help="items.price" {...field('price')} />
            {showsMore && reorderLevelField}
          </SideBySide>
          {showsMore && <BrandAndQuality values={values} field={field} />}
        </>
      ) : (
        <>
          <ItemKindChips label="acc.category" help="items.category" {...field('category')} />
          <SideBySide>
            <AmountField compact label="acc.price" help="items.price" {...field('price')} />
            {reorderLevelField}
            {isNew && !variants.length && (
              <NumberField
                label="acc.openingQty"
                help="items.openingQty"
                decimals={0}
                {...field('opening_qty')}
              />
            )}
            {isNew && (
              <AmountField
                compact
                label="acc.openingCost"
                help="items.openingCost"
                {...field('opening_cost')}
              />
            )}
          </SideBySide>
          {isNew && variantsEditor}
        </>
      )}
      <ChipButton
        icon={showsMore ? <ChevronUp size={18} /> : <ChevronDown size={18} />}
        text={showsMore ? 'acc.less' : 'acc.more'}
        // Don't close the section while one of its fields is invalid. Focus that field instead.
        onClick={() => (showsMore && focusInvalidField()) || setShowsMore(!showsMore)}
      />
      {showsMore && !isBuying && <BrandAndQuality values={values} field={field} />}
      {showsMore && <MoreDetails values={values} field={field} />}
      {values.price && Number(values.min_price) > Number(values.price) && (
        <Alert kind="info" text="acc.underMinimum" />
      )}
      <BottomBar>
        <div className="w-full space-y-2">
          <ErrorNote error={write.error} />
          <Button
            full
            text={isBuying ? 'items.saveNew' : 'common.save'}
            loading={write.isPending}
            disabled={!values.name.trim() || !values.category.trim()}
          />
        </div>
      </BottomBar>
    </Form>
  )
}
