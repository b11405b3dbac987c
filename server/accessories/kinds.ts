import type { builtInItemKinds } from '../../contract/accessories/values.ts'
import type { BilingualText } from '../core/documents/paper.ts'

/**
 * The names that the screens show for the built-in kinds. `roman`: the name in Roman Urdu, if it isn't the English one. Tablets
 * are only offered in shops that count them.
 */
export const kindNames = {
  watch: { en: 'Watch', roman: 'Ghari', ur: 'گھڑی' },
  tablet: { en: 'Tablet', ur: 'ٹیبلٹ' },
  charger: { en: 'Charger', ur: 'چارجر' },
  cable: { en: 'Cable', roman: 'Taar', ur: 'تار' },
  cover: { en: 'Cover', ur: 'کور' },
  glass: { en: 'Glass protector', ur: 'گلاس' },
  earphones: { en: 'Earphones', roman: 'Handsfree', ur: 'ہینڈ فری' },
  speaker: { en: 'Speaker', ur: 'اسپیکر' },
  power_bank: { en: 'Power bank', ur: 'پاور بینک' },
  battery: { en: 'Battery', ur: 'بیٹری' },
  memory: { en: 'Memory card', ur: 'میموری کارڈ' },
  smart_band: { en: 'Smart band', ur: 'سمارٹ بینڈ' },
  car_charger: { en: 'Car charger', ur: 'کار چارجر' },
  holder: { en: 'Mobile holder', ur: 'موبائل ہولڈر' },
  other: { en: 'Other', roman: 'Kuch aur', ur: 'دیگر' },
  sim_tray: { en: 'SIM tray', ur: 'سم ٹرے' },
  part: { en: 'Repair part', roman: 'Marammat ka purza', ur: 'مرمت کا پرزہ' },
} satisfies Record<(typeof builtInItemKinds)[number] | 'tablet', BilingualText & { roman?: string }>

/** Returns the kind that a typed name means: "Repair part" is `part`, and "ring Light" the shop's own kind "Ring light". */
export function findItemKind(existingKinds: string[], typedName: string): string {
  const isTypedName = (name: string) => name.toLowerCase() === typedName.toLowerCase()
  const builtInKind = Object.entries(kindNames).find(([kind, names]) =>
    [kind, ...Object.values(names)].some(isTypedName),
  )
  return builtInKind?.[0] ?? existingKinds.find(isTypedName) ?? typedName
}
