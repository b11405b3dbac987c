/*
 * Renders the form that creates or edits an accessory item. ItemForm owns the typed values and the
 * chosen variants as state and passes fieldProps down, so the field groups below it write straight
 * into that one state. Picking a library suggestion refills the values and resets the variants.
 * Submitting runs save from useSaveItem, which works on the current values and variants and
 * reports to onDone once the server has answered with success. A purchase shows PurchaseFields
 * with numbered steps, and every other case shows StockFields.
 */
import { ChevronDown, ChevronUp } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import type { VariantAttribute } from '../../../contract/accessories/values.ts'
import type { LibraryItem } from '../../../contract/accessories/variants.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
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
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { itemKindLabel } from '../record.ts'
import { ItemKindChips } from './ItemKindChips.tsx'
import { BrandAndQuality, MoreDetails, SideBySide } from './MoreDetails.tsx'
import { ItemLibraryHits, SimilarItems } from './NameHints.tsx'
import { type OnItemSaved, useSaveItem } from './saveItem.ts'
import { type ChosenVariant, VariantsEditor } from './VariantsEditor.tsx'
import { fillFromLibrary, type ItemFields, itemFormValues } from './values.ts'

interface Props {
  /** The item to edit. Absent: a new item. */
  item?: AccessoryItem
  /** True if the form was opened from a purchase. The pieces are then added to that purchase, and not to the opening stock. */
  isForPurchase?: boolean
  /**
   * Goes into itemFormValues at the first render. A later change of this prop doesn't reach the
   * typed values.
   */
  initialName?: string
  /** A scanned code. It is saved with the new item, so that the next scan finds it. */
  scannedCode?: string | undefined
  /**
   * Read only at the first render, where it fills the values, sets the variant attribute and
   * counts as the chosen suggestion.
   */
  libraryItem?: LibraryItem | undefined
  /**
   * With variants it receives the first created item and then the whole list. The typed quantities
   * and cost come along only when buying.
   */
  onDone: OnItemSaved
}

export function ItemForm({
  item,
  isForPurchase = false,
  initialName,
  scannedCode,
  libraryItem,
  onDone,
}: Props) {
  const { pick } = useUiLanguage()
  const isNew = !item
  // An existing item that is opened from a purchase is still edited as a stock item, so both
  // conditions are needed.
  const isBuying = isForPurchase && isNew
  // The initializer runs once per mount, so typed text survives a re-render. To load another item
  // into the form, the parent has to mount it anew, for example with a different key.
  const [values, setValues] = useState(() => {
    const initialValues = itemFormValues(item, initialName)
    // The cut to 60 characters matches the maxLength of the code field in SupplierCodeCard. The
    // code has no supplier yet, which party_id null stands for.
    if (scannedCode)
      initialValues.supplier_skus = [{ key: newUuid(), party_id: null, sku: scannedCode.slice(0, 60) }]
    return libraryItem ? fillFromLibrary(initialValues, libraryItem) : initialValues
  })
  // Kept after the pick for three uses: its name isn't searched again, its variants are suggested,
  // and the purchase steps treat the kind as known.
  const [chosenLibraryItem, setChosenLibraryItem] = useState(libraryItem)
  const [variantAttribute, setVariantAttribute] = useState<VariantAttribute>(
    libraryItem?.variant_by ?? 'color',
  )
  // An empty list means that one single item is saved. With entries, each becomes an item of its
  // own and the common quantity field disappears.
  const [variants, setVariants] = useState<ChosenVariant[]>([])
  const [showsMoreFields, setShowsMoreFields] = useState(false)
  // Connects one field by its name: spreading the result gives an input its value and its setter.
  const fieldProps: ItemFields['fieldProps'] = (name) => ({
    value: values[name],
    // Builds on the previous state and not on the values of this render, so two changes before the
    // next render don't undo each other.
    onChange: (value) => setValues((previousValues) => ({ ...previousValues, [name]: value })),
  })
  const formProps = { values, fieldProps }

  // The mutation is the one that fits the current case (change, create, or create with variants),
  // so the loading state and the error shown below belong to that request.
  const { save, mutation } = useSaveItem(item, { values, variants, variantAttribute, isBuying }, onDone)

  // The labels belong to their attribute. If "Black" stayed chosen after a switch from colour to
  // size, it would be saved as a size.
  const changeVariantAttribute = (attribute: VariantAttribute) => {
    setVariantAttribute(attribute)
    setVariants([])
  }
  // Calls changeVariantAttribute directly, so the chosen variants are cleared even if the new
  // library item varies by the same attribute as before.
  const fillFromLibraryItem = (newLibraryItem: LibraryItem) => {
    setChosenLibraryItem(newLibraryItem)
    changeVariantAttribute(newLibraryItem.variant_by)
    setValues(fillFromLibrary(values, newLibraryItem))
  }
  // Choosing the current attribute again is ignored, because it would wipe the chosen variants.
  // The library's variants are offered only under their own attribute: for an item that varies by
  // size, a switch to colour brings back the default colours.
  const variantsEditor = (
    <VariantsEditor
      attribute={variantAttribute}
      onAttribute={(attribute) => attribute !== variantAttribute && changeVariantAttribute(attribute)}
      value={variants}
      onChange={setVariants}
      suggestions={
        chosenLibraryItem?.variant_by === variantAttribute ? chosenLibraryItem.variants : undefined
      }
      {...(isBuying && { title: 'buy.s3', qtyLabel: 'var.qtyBought' })}
    />
  )

  // The note about the minimum price doesn't block saving: a price of 1000 with a minimum of 1200
  // shows it, and an empty price doesn't. The button needs only a name and a kind that aren't
  // blank.
  return (
    <Form onSubmit={save}>
      {isBuying && <Text text="buy.s1" bold className="-mb-3" />}
      <TextField
        label="acc.name"
        help="items.name"
        placeholder={pick('items.namePh')}
        maxLength={150}
        autoComplete="off"
        autoFocus={isNew}
        {...fieldProps('name')}
      />
      {isNew && (
        <ItemLibraryHits
          text={values.name}
          chosenName={chosenLibraryItem?.name}
          onPick={fillFromLibraryItem}
        />
      )}
      {isNew && <SimilarItems name={values.name} brand={values.brand} color={values.color} />}
      {isBuying ? (
        <PurchaseFields
          {...formProps}
          isKindKnown={chosenLibraryItem !== undefined}
          hasVariants={variants.length > 0}
          showsMoreFields={showsMoreFields}
        >
          {variantsEditor}
        </PurchaseFields>
      ) : (
        <StockFields {...formProps} isNew={isNew} hasVariants={variants.length > 0}>
          {isNew && variantsEditor}
        </StockFields>
      )}
      <ChipButton
        icon={showsMoreFields ? <ChevronUp size={18} /> : <ChevronDown size={18} />}
        text={showsMoreFields ? 'acc.less' : 'acc.more'}
        // Don't close the section while one of its fields is invalid. Focus that field instead.
        onClick={() => (showsMoreFields && focusInvalidField()) || setShowsMoreFields(!showsMoreFields)}
      />
      {showsMoreFields && !isBuying && <BrandAndQuality {...formProps} />}
      {showsMoreFields && <MoreDetails {...formProps} />}
      {values.price && Number(values.min_price) > Number(values.price) && (
        <Alert kind="info" text="acc.belowMin" />
      )}
      <BottomBar>
        <div className="w-full space-y-2">
          <ErrorNote error={mutation.error} />
          <Button
            full
            text={isBuying ? 'items.saveNew' : 'common.save'}
            loading={mutation.isPending}
            disabled={!values.name.trim() || !values.category.trim()}
          />
        </div>
      </BottomBar>
    </Form>
  )
}

/**
 * Shared by both field groups. StockFields always shows it, while PurchaseFields shows it only
 * with the additional fields.
 */
const ReorderLevelField = ({ fieldProps }: ItemFields) => (
  <NumberField label="acc.reorder" help="items.reorder" decimals={0} {...fieldProps('reorder_level')} />
)

interface PurchaseFieldsProps extends ItemFields {
  /** The item was taken from the built-in list, which also says its kind. The user only checks it. */
  isKindKnown: boolean
  /**
   * Hides the common quantity, since each variant then has its own quantity in the editor.
   */
  hasVariants: boolean
  /**
   * Owned by ItemForm, because the same switch also controls MoreDetails further down.
   */
  showsMoreFields: boolean
  /** The choice of colours or sizes. */
  children: ReactNode
}

/** The numbered steps for an item that is being bought. */
function PurchaseFields({
  isKindKnown,
  hasVariants,
  showsMoreFields,
  children,
  ...formProps
}: PurchaseFieldsProps) {
  const { values, fieldProps } = formProps
  // Nothing sets this back to false. After the first tap the full chooser stays open, even if
  // another library item is picked.
  const [isChangingKind, setChangingKind] = useState(false)
  // A known kind is shown as a single chip, and tapping it only opens the chooser, so the kind
  // stays as it is until another one is chosen. The title of step 3 comes with the children. The
  // cost field remains with variants, because one cost per piece applies to all of them.
  return (
    <>
      <Text text="buy.s2" bold className="-mb-2" />
      {isKindKnown && !isChangingKind ? (
        <div className="flex items-center gap-3">
          <ChoiceChips
            options={[{ value: values.category, text: itemKindLabel(values.category) }]}
            value={values.category}
            onChange={() => setChangingKind(true)}
          />
          <InlineButton text="buy.kindChange" onClick={() => setChangingKind(true)} />
        </div>
      ) : (
        <ItemKindChips {...fieldProps('category')} />
      )}
      {children}
      <Text text="buy.s4" bold className="-mb-3" />
      <SideBySide>
        {!hasVariants && (
          <NumberField label="buy.qty" decimals={0} placeholder="1" {...fieldProps('opening_qty')} />
        )}
        <AmountField compact label="buy.cost" {...fieldProps('opening_cost')} />
        <AmountField compact label="items.sellPrice" help="items.price" {...fieldProps('price')} />
        {showsMoreFields && <ReorderLevelField {...formProps} />}
      </SideBySide>
      {showsMoreFields && <BrandAndQuality {...formProps} />}
    </>
  )
}

interface StockFieldsProps extends ItemFields {
  isNew: boolean
  /**
   * Hides the common opening quantity. In that case save sends 0 for it, and the pieces are
   * counted per variant.
   */
  hasVariants: boolean
  /** The choice of colours or sizes. */
  children: ReactNode
}

/** The kind and the price of an item, and for a new one the pieces that the shop already has. */
function StockFields({ isNew, hasVariants, children, ...formProps }: StockFieldsProps) {
  const { fieldProps } = formProps
  // The opening quantity and cost are asked only for a new item, since save adds them only to a
  // create request. The cost stays visible with variants because it is sent once for all of them.
  return (
    <>
      <ItemKindChips label="acc.category" help="items.category" {...fieldProps('category')} />
      <SideBySide>
        <AmountField compact label="acc.price" help="items.price" {...fieldProps('price')} />
        <ReorderLevelField {...formProps} />
        {isNew && !hasVariants && (
          <NumberField
            label="acc.openingQty"
            help="items.openingQty"
            decimals={0}
            {...fieldProps('opening_qty')}
          />
        )}
        {isNew && (
          <AmountField
            compact
            label="acc.openingCost"
            help="items.openingCost"
            {...fieldProps('opening_cost')}
          />
        )}
      </SideBySide>
      {children}
    </>
  )
}
