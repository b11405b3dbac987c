import { Printer } from 'lucide-react'
import { useState } from 'react'
import { type RepairStickerField, repairStickerFields } from '../../../contract/repairs/values.ts'
import { readFromLocalStorage, writeToLocalStorage } from '../../foundation/connection/localStorage.ts'
import { SharePdfPanel, usePrinting } from '../../foundation/documents/index.ts'
import {
  BottomSheet,
  ChoiceChips,
  Form,
  SaveButton,
  Text,
  toggleValue,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

const stickerSizes = ['50x30', '58x40', '60x40', '70x40', 'a4'] as const
const copyCounts = [1, 2, 3]
const storageKey = 'veltora.repairStickerPrefs'

interface RepairStickerPrefs {
  size: (typeof stickerSizes)[number]
  /** The fields to print. They appear on the sticker in the order in which the user has selected them. */
  fields: RepairStickerField[]
  copies: number
}

const defaultFields: RepairStickerField[] = [
  'shop',
  'no',
  'barcode',
  'customer',
  'phone',
  'device',
  'fault',
  'promised',
]

function readStickerPrefs(): RepairStickerPrefs {
  const storedPrefs = readFromLocalStorage<Partial<RepairStickerPrefs>>(storageKey) ?? {}
  return {
    size: stickerSizes.find((size) => size === storedPrefs.size) ?? '58x40',
    fields: Array.isArray(storedPrefs.fields)
      ? storedPrefs.fields.filter((field) => repairStickerFields.includes(field))
      : defaultFields,
    copies: copyCounts.find((count) => count === storedPrefs.copies) ?? 1,
  }
}

interface Props {
  ids: string[]
  open: boolean
  onClose: () => void
}

/** Prints the sticker that identifies a phone in the workshop. The last choices are saved on this device. */
export const RepairStickerSheet = ({ ids, ...sheetProps }: Props) => (
  <BottomSheet {...sheetProps} title="rlab.sticker">
    <StickerChoices ids={ids} />
  </BottomSheet>
)

function StickerChoices({ ids }: Pick<Props, 'ids'>) {
  const { pick } = useUiLanguage()
  const [prefs, setPrefs] = useState(readStickerPrefs)
  const print = usePrinting()
  const { size, fields, copies } = prefs
  const path =
    `/api/v1/labels/repairs?ids=${ids.join()}&copies=${copies}&fields=${fields.join()}&size=${size}` as const
  function saveAndPrint() {
    writeToLocalStorage(storageKey, prefs)
    print.start(path)
  }
  return (
    <Form focus={false} onSubmit={saveAndPrint}>
      <WithHelp help="rlab.sticker">
        <Text text="rlab.stickerHint" size="sm" tone="muted" />
      </WithHelp>
      <ChoiceChips
        label="label.fields"
        help="rlab.stickerFields"
        options={repairStickerFields.map((value) => ({ value, text: `rlab.f.${value}` as const }))}
        value={fields}
        onChange={(field) => setPrefs({ ...prefs, fields: toggleValue(fields, field) })}
      />
      <ChoiceChips
        label="label.size"
        help="label.size"
        options={stickerSizes.map((value) => ({
          value,
          text: value === 'a4' ? ('label.a4' as const) : { en: `${value.replace('x', ' × ')} mm` },
        }))}
        value={size}
        onChange={(size) => setPrefs({ ...prefs, size })}
      />
      <ChoiceChips
        label="label.copies"
        help="label.copies"
        options={copyCounts.map((value) => ({ value, text: { en: String(value) } }))}
        value={copies}
        onChange={(copies) => setPrefs({ ...prefs, copies })}
      />
      <SaveButton
        mutation={print}
        text="label.print"
        icon={<Printer size={20} />}
        disabled={!fields.length}
      />
      <SharePdfPanel path={path} name="repair-sticker" title={pick('rlab.sticker')} picker={false} />
    </Form>
  )
}
