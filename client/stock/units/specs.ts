/*
 * Defines which technical details each category of unit can have, and how they are entered and
 * shown. The table `deviceSpecFields` is the one source: `specFieldsFor` filters it for the input
 * fields, and `specRows` goes through the same filter to list the saved values. The order of the
 * table is thus the order on the screen in both places. Labels and help keys are derived from a
 * detail's key, so a new entry needs a text under `devx.spec.` and a help term under
 * `device.spec.`.
 */
import type { Device } from '../../../contract/stock/devices.ts'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import type { HelpTermSuffix } from '../../help/terms.ts'

/** The technical details of a unit. A detail without a value has no key. */
export type Specs = NonNullable<Device['specs']>
/**
 * One saved value: a text, a number, a yes or no, or a list for a `multi` field.
 */
export type SpecValue = Specs[string]

/**
 * One line of the table below. The kind decides which control is drawn, and the key is the name
 * under which the value is saved in `Specs`.
 */
export interface SpecField {
  key: HelpTermSuffix<'device.spec.'>
  /** `pick`: one of the options or a typed word. `select`: one of the options. `multi`: several options. */
  kind: 'pick' | 'select' | 'text' | 'number' | 'bool' | 'multi'
  /**
   * A key may stand in the table more than once, as `os` does for laptops and for mobile units
   * with different kinds. The categories of such entries must not overlap: otherwise a unit would
   * get two fields that write to the same value, and two rows in its list.
   */
  categories: DeviceCategory[]
  /** One of the most important details of a laptop. These are shown beside the model. */
  common?: boolean
  /** The value is saved as a number if the typed text is one. */
  numeric?: boolean
  /**
   * The options are also the values that are saved. If one is renamed, units saved with the old
   * word no longer match a chip.
   */
  options?: string[]
  /** The prefix of the options' text keys. Absent: the options are shown as they are. */
  optionKey?: string
}

const laptop: DeviceCategory[] = ['laptop']
const watch: DeviceCategory[] = ['watch']
/**
 * Phones and tablets only. `mobile` adds the watch, so a detail that makes no sense on a watch,
 * such as `port`, uses this list.
 */
const handheld: DeviceCategory[] = ['phone', 'tablet']
const mobile: DeviceCategory[] = ['phone', 'tablet', 'watch']
const unlockMethods = ['fingerprint', 'face', 'both', 'none']

// biome-ignore format: a table, one field a line
export const deviceSpecFields: SpecField[] = [
  { key: 'cpu', kind: 'pick', categories: laptop, common: true, options: [
    'Core i3', 'Core i5', 'Core i7', 'Core i9', 'Core Ultra 5', 'Core Ultra 7', 'Ryzen 3', 'Ryzen 5', 'Ryzen 7', 'Ryzen 9',
    'Celeron', 'Pentium', 'M1', 'M2', 'M3', 'M4',
  ] },
  { key: 'cpu_gen', kind: 'pick', categories: laptop, common: true, options: [4, 5, 6, 7, 8, 10, 11, 12, 13, 14].map((n) => `${n}th Gen`) },
  { key: 'storage_type', kind: 'select', categories: laptop, common: true, options: ['SSD', 'NVMe SSD', 'HDD', 'eMMC'] },
  { key: 'display_in', kind: 'pick', categories: laptop, common: true, numeric: true, options: ['13.3', '14', '15.6', '16', '17.3'] },
  { key: 'gpu', kind: 'text', categories: laptop, common: true },
  { key: 'gaming', kind: 'bool', categories: laptop, common: true },
  { key: 'gpu_gb', kind: 'number', categories: laptop },
  { key: 'storage2', kind: 'text', categories: laptop },
  { key: 'touch', kind: 'bool', categories: laptop },
  { key: 'convertible', kind: 'bool', categories: laptop },
  { key: 'backlit', kind: 'bool', categories: laptop },
  { key: 'battery_hours', kind: 'number', categories: laptop },
  { key: 'os', kind: 'pick', categories: laptop, options: ['Windows 11', 'Windows 10', 'macOS', 'Linux', 'ChromeOS', 'DOS'] },
  { key: 'resolution', kind: 'pick', categories: laptop, options: ['HD', 'Full HD', '2K', '4K', 'Retina'] },
  { key: 'display_type', kind: 'select', categories: laptop, options: ['IPS', 'TN', 'OLED', 'Mini-LED'] },
  { key: 'refresh_hz', kind: 'pick', categories: laptop, numeric: true, options: ['60', '120', '144', '165', '240'] },
  { key: 'unlock', kind: 'select', categories: laptop, options: unlockMethods },
  { key: 'year', kind: 'number', categories: laptop },
  { key: 'weight_g', kind: 'number', categories: laptop },

  { key: 'os', kind: 'text', categories: mobile },
  { key: 'chipset', kind: 'text', categories: mobile },
  { key: 'display_in', kind: 'number', categories: mobile },
  { key: 'display_type', kind: 'select', categories: mobile, options: ['LCD', 'IPS', 'AMOLED', 'Super AMOLED', 'OLED'] },
  { key: 'resolution', kind: 'text', categories: mobile },
  { key: 'refresh_hz', kind: 'number', categories: handheld },
  { key: 'battery_mah', kind: 'number', categories: mobile },
  { key: 'expandable', kind: 'bool', categories: handheld },
  { key: 'sim_type', kind: 'select', categories: mobile, options: ['nano', 'eSIM', 'nano + eSIM'] },
  { key: 'camera_front_mp', kind: 'number', categories: handheld },
  { key: 'camera_rear_mp', kind: 'number', categories: handheld },
  { key: 'stylus_support', kind: 'bool', categories: ['tablet'] },
  { key: 'unlock', kind: 'select', categories: handheld, options: unlockMethods },
  { key: 'port', kind: 'select', categories: handheld, options: ['Type-C', 'Lightning', 'Micro-USB'] },
  { key: 'fast_charge_w', kind: 'number', categories: handheld },
  { key: 'case_material', kind: 'select', categories: watch, options: ['aluminium', 'steel', 'titanium', 'plastic'] },
  { key: 'band_material', kind: 'text', categories: watch },
  { key: 'band_color', kind: 'text', categories: watch },
  { key: 'band_size', kind: 'select', categories: watch, options: ['S', 'M', 'L', 'one size'] },
  { key: 'compatible_with', kind: 'select', categories: watch, options: ['Android', 'iOS', 'both'] },
  { key: 'sensors', kind: 'multi', categories: watch, options: ['hr', 'spo2', 'sleep', 'ecg'], optionKey: 'devx.sensor' },
  { key: 'water', kind: 'select', categories: mobile, options: ['IP67', 'IP68', '5ATM', 'WR50', 'none'] },
  { key: 'aod', kind: 'bool', categories: watch },
  { key: 'calling', kind: 'bool', categories: watch },
  { key: 'battery_days', kind: 'number', categories: watch },
  { key: 'bluetooth', kind: 'text', categories: mobile },
  { key: 'wifi', kind: 'text', categories: mobile },
  { key: 'nfc', kind: 'bool', categories: mobile },
  { key: 'gps', kind: 'bool', categories: ['tablet', 'watch'] },
  { key: 'weight_g', kind: 'number', categories: mobile },
  { key: 'year', kind: 'number', categories: mobile },
]

/**
 * The two parts exclude each other and together give all fields of a category. Only laptop details
 * are marked `common`, so for a phone `common` gives an empty list and `rest` gives everything.
 */
export type SpecPart = 'common' | 'rest'

/**
 * Without a part, every field of the category is returned. `common` defaults to `false` because
 * the comparison is strict: for `rest` it must equal `false`, and a missing mark would be
 * `undefined` and match neither part.
 */
export const specFieldsFor = (category: DeviceCategory, part?: SpecPart) =>
  deviceSpecFields.filter(
    ({ categories, common = false }) =>
      categories.includes(category) && (!part || common === (part === 'common')),
  )

export const specLabel = (key: string) => buildTextKey('devx.spec.', key)
export const specHelp = (key: SpecField['key']) => `device.spec.${key}` as const

/**
 * `false` and 0 are real answers and count as filled. An empty text does not, nor does an empty
 * list, since `String([])` is also ''.
 */
export const isSpecFilled = (value: SpecValue | undefined): value is SpecValue =>
  value !== undefined && String(value) !== ''

/** Returns the labels and values of the details that the unit has. `lookup` returns a text in the language of the screen. */
export function specRows(
  category: DeviceCategory,
  specs: Specs | null | undefined,
  lookup: (key: string) => string,
) {
  // Goes through the table and not through the saved details. The rows therefore have a fixed
  // order, and a detail that the category does not have is left out, such as a `cpu` saved with a
  // watch.
  return specFieldsFor(category).flatMap(({ key, optionKey }) => {
    const value = specs?.[key]
    // An empty array adds nothing to the result of `flatMap`, so a detail without a value gets no
    // row.
    if (!isSpecFilled(value)) return []
    // Yes and no are translated first. Other values are translated only if the field has text
    // keys: "hr" of `sensors` is looked up as `devx.sensor.hr`, while "IP68" is shown as it is.
    const formatSpecValue = (singleValue: string | number | boolean) => {
      if (typeof singleValue === 'boolean') return lookup(singleValue ? 'devx.yes' : 'devx.no')
      return optionKey ? lookup(`${optionKey}.${singleValue}`) : String(singleValue)
    }
    // `[value].flat()` makes a list of a single value and leaves a `multi` list as it is, so both
    // are formatted in the same way. The items keep the order in which they were saved.
    return {
      label: specLabel(key),
      value: [value].flat().map(formatSpecValue).join(', '),
      help: specHelp(key),
    }
  })
}
