import { luhnValid } from '../../../contract/stock/values.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { digitsOnly, foldDigits } from './numbers.ts'

/** Formats a CNIC while it is being typed: 12345-1234567-1. */
export function formatCnic(text: string): string {
  const [, completeCnic] = /(?:^|\D)(\d{5}[\s-]*\d{7}[\s-]*\d)(?!\d)/.exec(foldDigits(text)) ?? []
  const digits = digitsOnly(completeCnic ?? text).slice(0, 13)
  return [digits.slice(0, 5), digits.slice(5, 12), digits.slice(12)].filter(Boolean).join('-')
}

export const imeiLength = 15

export { luhnValid }

/** Cleans a typed or pasted IMEI. A pasted text may contain a label before the IMEI and other text after it. */
export const cleanImeiInput = (text: string) =>
  findImeis(text)[0] ??
  // Without a valid IMEI, take the first 15 digits in a row, so that the 12 in "Redmi 12" doesn't become part of the IMEI.
  /(?:^|\D)(\d{15})(?!\d)/.exec(foldDigits(text))?.[1] ??
  digitsOnly(text).slice(0, imeiLength)

/** Finds the first valid IMEI in a text from a scanner or photo. */
export const findImei = (text: string): string | undefined =>
  foldDigits(text)
    .match(/\d+/g)
    ?.find((digitRun) => digitRun.length === imeiLength && luhnValid(digitRun))

/** Parses a typed storage size: "128", "128 gb", "1.5TB". */
export function parseStorageSize(text: string): { name: string; gigabytes: number } | undefined {
  const [, number, unit = 'GB'] = /^(\d+(?:\.\d+)?)\s*(TB|GB|MB)?$/i.exec(text.trim()) ?? []
  if (!number) return
  const name = number + unit.toUpperCase()
  if (name.endsWith('MB')) return { name, gigabytes: 1 }
  if (name.endsWith('TB')) return { name, gigabytes: Math.round(Number(number) * 1024) }
  return { name, gigabytes: Math.max(1, Math.round(Number(number))) }
}
