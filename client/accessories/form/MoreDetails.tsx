import { Plus, Trash2 } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId, useState } from 'react'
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
  InlineButton,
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

export function BrandAndQuality({ field }: ItemFields) {
  const { pick } = useUiLanguage()
  const options = useItemOptions().data
  const grades = options?.grades.length ? options.grades : itemGrades
  return (
    <>
      <SideBySide>
        <TextFieldWithSuggestions
          label="acc.brand"
          help="items.brand"
          maxLength={80}
          suggestions={options?.brands}
          {...field('brand')}
        />
        <TextField label="acc.color" help="items.color" maxLength={40} {...field('color')} />
      </SideBySide>
      <TextField
        label="acc.compatible"
        help="items.compatible"
        placeholder={pick('acc.compatiblePh')}
        maxLength={200}
        {...field('compatible')}
      />
      <ChoiceChips
        label="acc.grade"
        help="items.grade"
        options={grades.map((grade) => ({ value: grade, text: gradeLabel(grade) }))}
        {...field('grade')}
      />
    </>
  )
}

export function MoreDetails({ values, field }: ItemFields) {
  const options = useItemOptions().data
  return (
    <>
      <SideBySide>
        <TextField label="acc.size" help="items.size" maxLength={40} {...field('size')} />
        <TextField
          label="acc.capacity"
          help="items.capacity"
          dir="ltr"
          maxLength={40}
          {...field('capacity')}
        />
        <TextField
          label="acc.connector"
          help="items.connector"
          dir="ltr"
          placeholder="Type-C"
          maxLength={40}
          {...field('connector')}
        />
        <TextField
          label="acc.wattage"
          help="items.wattage"
          dir="ltr"
          placeholder="25W"
          maxLength={20}
          {...field('wattage')}
        />
        <NumberField label="acc.warranty" help="warranty" decimals={0} {...field('warranty_days')} />
        <div>
          <FieldLabel label="acc.warrantyBy" help="items.warrantyBy" />
          <SegmentedChoice
            options={[
              { value: 'shop', text: 'acc.byShop' },
              { value: 'supplier', text: 'acc.bySupplier' },
            ]}
            {...field('warranty_by')}
          />
        </div>
      </SideBySide>
      {Number(values.warranty_days) > 0 && (
        <TextField
          label="acc.warrantyTerms"
          help="items.warrantyTerms"
          maxLength={300}
          {...field('warranty_terms')}
        />
      )}
      <SideBySide>
        <NumberField
          label="acc.piecesInBox"
          help="items.piecesInBox"
          decimals={0}
          placeholder={String(options?.units.box ?? 10)}
          {...field('box')}
        />
        <NumberField
          label="acc.piecesInCarton"
          help="items.piecesInCarton"
          decimals={0}
          placeholder={String(options?.units.carton ?? 120)}
          {...field('carton')}
        />
      </SideBySide>
      <Prices values={values} field={field} />
      <SideBySide>
        <NumberField label="acc.maxStock" help="items.maxStock" decimals={0} {...field('max_stock')} />
        <TextFieldWithSuggestions
          label="acc.location"
          help="items.location"
          maxLength={60}
          suggestions={options?.locations}
          {...field('location')}
        />
      </SideBySide>
      <OnOffField text="acc.showInSale" help="items.showInSale" {...field('show_in_sale')} />
      <TextArea label="acc.description" help="common.notes" maxLength={2000} {...field('description')} />
      <SupplierCodes {...field('supplier_skus')} />
    </>
  )
}

function Prices({ values, field }: ItemFields) {
  return (
    <>
      <div>
        <FieldLabel label="acc.pricing" help="items.pricing" />
        <SegmentedChoice
          options={[
            { value: 'fixed', text: 'acc.fixed' },
            { value: 'markup', text: 'acc.markup' },
          ]}
          {...field('pricing_mode')}
        />
      </div>
      {values.pricing_mode === 'markup' && (
        <NumberField
          label="acc.markupPct"
          help="items.markupPct"
          hint="acc.markupHint"
          suffix="%"
          {...field('markup_pct')}
        />
      )}
      <SideBySide>
        <AmountField compact label="acc.wholesale" help="items.wholesale" {...field('wholesale_price')} />
        <AmountField compact label="acc.minPrice" help="items.minPrice" {...field('min_price')} />
        <AmountField compact label="acc.promo" help="items.promo" {...field('promo_price')} />
        <NumberField label="acc.taxRate" help="items.taxRate" suffix="%" {...field('tax_rate')} />
        {values.promo_price && (
          <>
            <DateField label="acc.promoFrom" help="items.promoDates" {...field('promo_from')} />
            <DateField label="acc.promoTo" help="items.promoDates" {...field('promo_to')} />
          </>
        )}
      </SideBySide>
      {values.tax_rate && <OnOffField text="acc.taxIncl" help="items.taxIncl" {...field('tax_inclusive')} />}
    </>
  )
}

/** A text field that suggests the words that the shop has used before. */
function TextFieldWithSuggestions({
  suggestions = [],
  ...fieldProps
}: ComponentProps<typeof TextField> & { suggestions: string[] | undefined }) {
  const listId = useId()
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

type SupplierCode = ItemFormValues['supplier_skus'][number]

function SupplierCodes({
  value,
  onChange,
}: {
  value: SupplierCode[]
  onChange: (codes: SupplierCode[]) => void
}) {
  return (
    <div className="space-y-2">
      <FieldLabel label="acc.supplierSkus" help="items.supplierSkus" />
      {value.map((code) => (
        <CodeCard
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

function CodeCard({
  code,
  onChange,
  onRemove,
}: {
  code: SupplierCode
  onChange: (code: SupplierCode) => void
  onRemove: () => void
}) {
  const supplier = usePartyQuery(code.party_id).data
  // If this code was saved without a supplier, show a link instead of the supplier picker.
  const [hasNoSupplier, setHasNoSupplier] = useState(!code.party_id && code.sku !== '')
  return (
    <div className="space-y-3 rounded-card border border-line p-3">
      {hasNoSupplier ? (
        <InlineButton text="acc.supplierName" onClick={() => setHasNoSupplier(false)} />
      ) : (
        <PartyPicker
          kind="supplier"
          label="acc.supplierName"
          nobodyButton={{ text: 'acc.noSupplier', help: 'items.noSupplier' }}
          value={supplier}
          onChange={(party) => {
            setHasNoSupplier(!party && !code.party_id)
            onChange({ ...code, party_id: party?.id ?? null })
          }}
        />
      )}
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
