/*
 * Renders the less common fields of the item form, from brand and grade to prices and supplier
 * codes. The components keep no item values themselves: they read them from the parent form and
 * write back through fieldProps. Some fields appear only when another one is filled in, such as
 * the promotion dates. The shop's saved options provide suggestions and placeholders, with
 * built-in fallbacks until they are there. The supplier codes are a list, and every edit hands a
 * complete new list to the form.
 */
import { Plus, Trash2 } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { itemGrades } from '../../../contract/accessories/values.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { usePartyQuery } from '../../foundation/connection/reads.ts'
import {
  AmountField,
  ChipButton,
  ChoiceChips,
  DateField,
  FieldLabel,
  IconButton,
  NumberField,
  OnOffField,
  SegmentedChoice,
  TextArea,
  TextField,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import { gradeLabel, useItemOptions } from '../record.ts'
import type { ItemFields, ItemFormValues } from './values.ts'

/** Shows fields side by side. Their boxes are aligned, even if one label needs two lines. */
export const SideBySide = ({ children }: { children: ReactNode }) => (
  <div className="grid grid-cols-2 items-end gap-x-3 gap-y-4">{children}</div>
)

/**
 * Separate from MoreDetails because the purchase steps place these fields beside the price, while
 * the stock form shows them after its own fields.
 */
export function BrandAndQuality({ fieldProps }: ItemFields) {
  const { pick } = useUiLanguage()
  // The data can be undefined, so every use of it below has a fallback.
  const options = useItemOptions().data
  // Tests the length, because an empty list is truthy and would leave the user without any grade
  // to choose. Both missing options and an empty list lead to the built-in grades.
  const grades = options?.grades.length ? options.grades : itemGrades
  return (
    <>
      <SideBySide>
        <TextFieldWithSuggestions
          label="acc.brand"
          help="items.brand"
          maxLength={80}
          suggestions={options?.brands}
          {...fieldProps('brand')}
        />
        <TextField label="acc.color" help="items.color" maxLength={40} {...fieldProps('color')} />
      </SideBySide>
      <TextField
        label="acc.compatible"
        help="items.compatible"
        placeholder={pick('acc.compatiblePh')}
        maxLength={200}
        {...fieldProps('compatible')}
      />
      <ChoiceChips
        label="acc.grade"
        help="items.grade"
        options={grades.map((grade) => ({ value: grade, text: gradeLabel(grade) }))}
        {...fieldProps('grade')}
      />
    </>
  )
}

/**
 * Needs the values as well as fieldProps, because the warranty days and the pricing decide which
 * fields are shown.
 */
export function MoreDetails({ values, fieldProps }: ItemFields) {
  const options = useItemOptions().data
  // The warranty terms appear from 1 day on: an empty field counts as 0 and hides them. Hiding
  // doesn't clear the typed terms, which stay in the form's values. The pieces per box and carton
  // are shown as placeholders only, 10 and 120 if the shop has no numbers of its own, so a field
  // left empty stays empty in the values.
  return (
    <>
      <SideBySide>
        <TextField label="acc.size" help="items.size" maxLength={40} {...fieldProps('size')} />
        <TextField
          label="acc.capacity"
          help="items.capacity"
          dir="ltr"
          maxLength={40}
          {...fieldProps('capacity')}
        />
        <TextField
          label="acc.connector"
          help="items.connector"
          dir="ltr"
          placeholder="Type-C"
          maxLength={40}
          {...fieldProps('connector')}
        />
        <TextField
          label="acc.wattage"
          help="items.wattage"
          dir="ltr"
          placeholder="25W"
          maxLength={20}
          {...fieldProps('wattage')}
        />
        <NumberField label="acc.warranty" help="warranty" decimals={0} {...fieldProps('warranty_days')} />
        <div>
          <FieldLabel label="acc.warrantyBy" help="items.warrantyBy" />
          <SegmentedChoice
            options={[
              { value: 'shop', text: 'acc.byShop' },
              { value: 'supplier', text: 'acc.bySupplier' },
            ]}
            {...fieldProps('warranty_by')}
          />
        </div>
      </SideBySide>
      {Number(values.warranty_days) > 0 && (
        <TextField
          label="acc.warrantyTerms"
          help="items.warrantyTerms"
          maxLength={300}
          {...fieldProps('warranty_terms')}
        />
      )}
      <SideBySide>
        <NumberField
          label="acc.piecesInBox"
          help="items.piecesInBox"
          decimals={0}
          placeholder={String(options?.units.box ?? 10)}
          {...fieldProps('box')}
        />
        <NumberField
          label="acc.piecesInCarton"
          help="items.piecesInCarton"
          decimals={0}
          placeholder={String(options?.units.carton ?? 120)}
          {...fieldProps('carton')}
        />
      </SideBySide>
      <Prices values={values} fieldProps={fieldProps} />
      <SideBySide>
        <NumberField label="acc.maxStock" help="items.maxStock" decimals={0} {...fieldProps('max_stock')} />
        <TextFieldWithSuggestions
          label="acc.location"
          help="items.location"
          maxLength={60}
          suggestions={options?.locations}
          {...fieldProps('location')}
        />
      </SideBySide>
      <OnOffField text="acc.showInSale" help="items.showInSale" {...fieldProps('show_in_sale')} />
      <TextArea label="acc.description" help="common.notes" maxLength={2000} {...fieldProps('description')} />
      <SupplierCodes {...fieldProps('supplier_skus')} />
    </>
  )
}

/**
 * Shows the detail fields of a price only when they apply: the percentage for markup pricing, the
 * dates for a promotion price, and the tax switch for a tax rate.
 */
function Prices({ values, fieldProps }: ItemFields) {
  // Leaving a mode only removes its field from the screen. After a switch from markup to fixed,
  // the typed percentage is still in the values and comes back with the next switch.
  return (
    <>
      <div>
        <FieldLabel label="acc.pricing" help="items.pricing" />
        <SegmentedChoice
          options={[
            { value: 'fixed', text: 'acc.fixed' },
            { value: 'markup', text: 'acc.markup' },
          ]}
          {...fieldProps('pricing_mode')}
        />
      </div>
      {values.pricing_mode === 'markup' && (
        <NumberField
          label="acc.markupPct"
          help="items.markupPct"
          hint="acc.markupHint"
          suffix="%"
          {...fieldProps('markup_pct')}
        />
      )}
      <SideBySide>
        <AmountField
          compact
          label="acc.wholesale"
          help="items.wholesale"
          {...fieldProps('wholesale_price')}
        />
        <AmountField compact label="acc.minPrice" help="items.minPrice" {...fieldProps('min_price')} />
        <AmountField compact label="acc.promo" help="items.promo" {...fieldProps('promo_price')} />
        <NumberField label="acc.taxRate" help="items.taxRate" suffix="%" {...fieldProps('tax_rate')} />
        {values.promo_price && (
          <>
            <DateField label="acc.promoFrom" help="items.promoDates" {...fieldProps('promo_from')} />
            <DateField label="acc.promoTo" help="items.promoDates" {...fieldProps('promo_to')} />
          </>
        )}
      </SideBySide>
      {values.tax_rate && (
        <OnOffField text="acc.taxIncl" help="items.taxIncl" {...fieldProps('tax_inclusive')} />
      )}
    </>
  )
}

/** A text field that suggests the words that the shop has used before. */
function TextFieldWithSuggestions({
  suggestions = [],
  ...fieldProps
}: ComponentProps<typeof TextField> & { suggestions: string[] | undefined }) {
  // Links the input to its own datalist. Brand and location can be on the page together, so a
  // fixed id would make both inputs use the same list.
  const listId = useId()
  // The suggestions don't limit the input, and any other text can be typed. The browser's own
  // completion is turned off so that it doesn't mix with them. Each word is also the React key, so
  // the list must not contain duplicates.
  return (
    <div>
      <TextField list={listId} autoComplete="off" {...fieldProps} />
      <datalist id={listId}>
        {suggestions.map((word) => (
          <option key={word} value={word} />
        ))}
      </datalist>
    </div>
  )
}

/**
 * Derived from the form's values, so the cards below can't drift from the shape that the form
 * holds.
 */
type SupplierCode = ItemFormValues['supplier_skus'][number]

/**
 * Edits the list of codes without state of its own. A card reports its change, and this component
 * builds the new list around it.
 */
function SupplierCodes({
  value,
  onChange,
}: {
  /**
   * The entries are compared as objects, so each must stay the same object until it is edited.
   */
  value: SupplierCode[]
  /**
   * Receives a new array each time. The old one is never changed in place, since it is part of the
   * form's state.
   */
  onChange: (codes: SupplierCode[]) => void
}) {
  // A card is found by object identity and not by its text, because two new cards both have an
  // empty code. Removing the second one then leaves the first alone. The uuid as React key keeps a
  // card mounted, and its input focused, while the code changes with every letter.
  return (
    <div className="space-y-2">
      <FieldLabel label="acc.supplierSkus" help="items.supplierSkus" />
      {value.map((code) => (
        <SupplierCodeCard
          key={code.key}
          code={code}
          onChange={(changedCode) =>
            onChange(value.map((existingCode) => (existingCode === code ? changedCode : existingCode)))
          }
          onRemove={() => onChange(value.filter((existingCode) => existingCode !== code))}
        />
      ))}
      <ChipButton
        icon={<Plus size={18} />}
        text="acc.addSupplierSku"
        onClick={() => onChange([...value, { key: newUuid(), party_id: null, sku: '' }])}
      />
    </div>
  )
}

/**
 * Edits one code with its optional supplier. The key of the entry is also the DOM id of the text
 * field, which lets the picker move the focus there.
 */
function SupplierCodeCard({
  code,
  onChange,
  onRemove,
}: {
  /**
   * Its key must survive every edit. Both handlers therefore spread the old entry and replace only
   * one property.
   */
  code: SupplierCode
  onChange: (code: SupplierCode) => void
  onRemove: () => void
}) {
  // The entry stores only the supplier's id, but the picker displays the whole party, so it is
  // looked up here.
  const supplier = usePartyQuery(code.party_id).data
  // Choosing no supplier stores null and keeps the typed code. A scanned code starts in this state
  // too, so a code without a supplier is a normal entry.
  return (
    <div className="space-y-3 rounded-card border border-line p-3">
      <PartyPicker
        kind="supplier"
        label="acc.supplierName"
        nobodyButton={{ text: 'acc.noSupplier', help: 'picker.walkIn' }}
        value={supplier}
        onChange={(party) => {
          // If no supplier was chosen before, "No supplier" changes nothing, so it leads on to the code.
          if (!party && !code.party_id) document.getElementById(code.key)?.focus()
          onChange({ ...code, party_id: party?.id ?? null })
        }}
      />
      <TextField
        id={code.key}
        label="acc.supplierSku"
        help="items.supplierSku"
        dir="ltr"
        maxLength={60}
        value={code.sku}
        onChange={(sku) => onChange({ ...code, sku })}
        right={<IconButton icon={<Trash2 size={18} />} label="crud.delete" onClick={onRemove} />}
      />
    </div>
  )
}
