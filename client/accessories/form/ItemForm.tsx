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
  compact?: boolean
  initialName?: string
  /** A scanned code. It is saved with the new item, so that the next scan finds it. */
  code?: string | undefined
  from?: LibraryItem | undefined
  /** Called when the item is saved. `all`: the created items, if the user has created one for each colour or size. */
  onDone: (item: AccessoryItem, all?: AccessoryItem[], bought?: BoughtInfo) => void
}

export function ItemForm({ item, compact = false, initialName, code, from, onDone }: Props) {
  const { pick } = useUiLanguage()
  const isNew = !item
  const isBuying = compact && isNew
  const [values, setValues] = useState(() => {
    const start = itemFormValues(item, initialName)
    if (code) start.supplier_skus = [{ key: newUuid(), party_id: null, sku: code }]
    return from ? fillFromLibrary(start, from) : start
  })
  const [opened] = useState(() => itemPayload(itemFormValues(item)))
  const [hit, setHit] = useState(from)
  const [changesKind, setChangesKind] = useState(false)
  const [by, setBy] = useState<VariantAttribute>(from?.variant_by ?? 'color')
  const [variants, setVariants] = useState<ChosenVariant[]>([])
  const [more, setMore] = useState(false)
  const field: ItemFields['field'] = (name) => ({
    value: values[name],
    onChange: (value) => setValues((old) => ({ ...old, [name]: value })),
  })

  const entry = useEntry()
  const create = useShopMutation('POST', () => '/api/v1/accessories', { entry })
  const createMany = useShopMutation('POST', () => '/api/v1/accessories/with-variants', { entry })
  const edit = useShopMutation('PATCH', () => `/api/v1/accessories/${item!.id}`)
  const write = item ? edit : variants.length ? createMany : create

  function save() {
    if (item)
      return edit.mutate(changedFields(itemPayload(values), opened), { onSuccess: (saved) => onDone(saved) })
    const { opening_qty: qty, opening_cost: cost } = values
    const request = {
      ...itemPayload(values),
      name_ur: null,
      opening_qty: isBuying || variants.length ? 0 : Number(qty),
      opening_cost: isBuying ? 0 : Number(cost),
    }
    const bought = (made: AccessoryItem[]) => {
      const piecesOf = ({ variant }: AccessoryItem) =>
        variants.find(({ label }) => label === variant)?.qty ?? qty
      return isBuying
        ? { qty: Object.fromEntries(made.map((one) => [one.id, piecesOf(one)])), cost }
        : undefined
    }
    if (!variants.length)
      return create.mutate(request, { onSuccess: (made) => onDone(made, undefined, bought([made])) })
    const onShelf = isBuying ? variants.map(({ label }) => ({ label, qty: '' })) : variants
    createMany.mutate(
      { ...request, variant_by: by, variants: variantsPayload(onShelf) },
      { onSuccess: (made) => onDone(made[0]!, made, bought(made)) },
    )
  }

  const chooseWay = (way: VariantAttribute) => {
    setBy(way)
    setVariants([])
  }
  const take = (picked: LibraryItem) => {
    setHit(picked)
    chooseWay(picked.variant_by)
    setValues(fillFromLibrary(values, picked))
  }
  const variantsEditor = (
    <VariantsEditor
      by={by}
      onBy={(way) => way !== by && chooseWay(way)}
      value={variants}
      onChange={setVariants}
      suggestions={hit?.variant_by === by ? hit.variants : undefined}
      {...(isBuying && { title: 'buy.s3', qtyLabel: 'var.qtyBought' })}
    />
  )
  const reorderLevel = (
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
        autoFocus={isNew && !from}
        {...field('name')}
      />
      {isNew && <ItemLibraryHits text={values.name} skip={hit?.name} onPick={take} />}
      {isNew && <SimilarItems name={values.name} brand={values.brand} color={values.color} />}
      {isBuying ? (
        <>
          <Text text="buy.s2" bold className="-mb-2" />
          {hit && !changesKind ? (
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
            {more && reorderLevel}
          </SideBySide>
          {more && <BrandAndQuality values={values} field={field} />}
        </>
      ) : (
        <>
          <ItemKindChips label="acc.category" help="items.category" {...field('category')} />
          <SideBySide>
            <AmountField compact label="acc.price" help="items.price" {...field('price')} />
            {reorderLevel}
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
        icon={more ? <ChevronUp size={18} /> : <ChevronDown size={18} />}
        text={more ? 'acc.less' : 'acc.more'}
        // Don't close the section while one of its fields is invalid. Focus that field instead.
        onClick={() => (more && focusInvalidField()) || setMore(!more)}
      />
      {more && !isBuying && <BrandAndQuality values={values} field={field} />}
      {more && <MoreDetails values={values} field={field} />}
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
