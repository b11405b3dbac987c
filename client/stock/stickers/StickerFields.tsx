import type { StickerPrefs } from '../../../contract/settings/settings.ts'
import { useIsOwnerOrManager, useTradeLines } from '../../foundation/connection/session.ts'
import { Checkbox, ChoiceChips, toggleValue } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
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
  const { mobiles: sellsMobiles } = useTradeLines()
  const offeredFields = stickerFields.filter(
    (field) =>
      (mayPrintCodedPrices || !isCodedPrice(field)) &&
      (kind === 'devices' || !deviceOnlyStickerFields.includes(field)) &&
      (sellsMobiles || !mobileOnlyFields.includes(field) || prefs.fields.includes(field)),
  )
  return (
    <>
      <div className="grid grid-cols-2 gap-x-3">
        {offeredFields.map((field) => (
          <Checkbox
            key={field}
            text={(kind === 'items' && itemFieldLabels[field]) || `label.f.${field}`}
            value={prefs.fields.includes(field)}
            onChange={() => onChange({ ...prefs, fields: toggleValue(prefs.fields, field) })}
          />
        ))}
      </div>
      {kind === 'devices' && sellsMobiles && prefs.fields.includes('barcode') && (
        <BarcodeSourcePicker value={prefs.bar} onChange={(bar) => onChange({ ...prefs, bar })} />
      )}
    </>
  )
}

/**
 * Fields that are hidden in a shop that sells only laptops. A laptop has no PTA status, and its serial number is printed in the
 * place of the IMEI.
 */
const mobileOnlyFields: string[] = ['serial', 'pta']

/** The labels that differ for items: an item has a name instead of a model, and the number of its barcode instead of an IMEI. */
const itemFieldLabels: Partial<Record<(typeof stickerFields)[number], TextValue>> = {
  name: 'acc.name',
  imei: 'label.f.barcodeNumber',
}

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
