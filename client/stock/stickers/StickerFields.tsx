/*
 * Offers the printable fields as checkboxes and reports each change as a complete new
 * `StickerPrefs`. It keeps no state, so the parent decides what a change means: `StickerDialog`
 * holds it on screen until it is saved, while `StickerPreview` stores it at once.
 */
import type { StickerPrefs } from '../../../contract/settings/settings.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { Checkbox, ChoiceChips, toggleValue } from '../../foundation/kit/index.ts'
import { deviceOnlyStickerFields, isCodedPrice, type StickerKind, stickerFields } from './stickerPrefs.ts'

interface Props {
  kind: StickerKind
  prefs: StickerPrefs
  onChange: (prefs: StickerPrefs) => void
}

/**
 * Chooses what is printed on a sticker. Fields that aren't offered here stay selected, because units and items share these
 * choices.
 */
export function StickerFields({ kind, prefs, onChange }: Props) {
  const mayPrintCodedPrices = useIsOwnerOrManager()
  // Both conditions must hold. For items, and a user who is neither owner nor manager, the 16
  // fields shrink to 6: shop, name, price, barcode, imei and date.
  const offeredFields = stickerFields.filter(
    (field) =>
      (mayPrintCodedPrices || !isCodedPrice(field)) &&
      (kind === 'devices' || !deviceOnlyStickerFields.includes(field)),
  )
  return (
    <>
      <div className="grid grid-cols-2 gap-x-3">
        {offeredFields.map((field) => (
          <Checkbox
            key={field}
            text={`label.f.${field}`}
            value={prefs.fields.includes(field)}
            onChange={() => onChange({ ...prefs, fields: toggleValue(prefs.fields, field) })}
          />
        ))}
      </div>
      {kind === 'devices' && prefs.fields.includes('barcode') && (
        <BarcodeSourcePicker value={prefs.bar} onChange={(bar) => onChange({ ...prefs, bar })} />
      )}
    </>
  )
}

/**
 * Matters for units only, because `stickerPath` leaves `bar` out for items.
 */
type BarcodeSource = StickerPrefs['bar']

const BarcodeSourcePicker = (choiceProps: {
  value: BarcodeSource
  onChange: (source: BarcodeSource) => void
}) => (
  <ChoiceChips<BarcodeSource>
    label="label.bar"
    help="label.bar"
    options={[
      { value: 'imei', text: 'label.barImei' },
      { value: 'code', text: 'label.barCode' },
    ]}
    {...choiceProps}
  />
)
