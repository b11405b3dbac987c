import { readRecord, writeRecord } from './localStorage.ts'

/*
 * New entries of which nobody has read yet that they are saved, by what they hold: the page may be gone before the answer comes.
 */

interface Unanswered {
  content: string
  key: string
  at: number
}
const place = 'veltora.unanswered'
/** In milliseconds. After that the same amount again is meant. */
const longestDoubt = 30 * 60_000

const list = () => (readRecord<Unanswered[]>(place) ?? []).filter(({ at }) => Date.now() - at < longestDoubt)
const without = (keys: string[]) => list().filter(({ key }) => !keys.includes(key))

export const findUnconfirmed = (content: string) => list().find((one) => one.content === content)?.key
export const addUnconfirmed = (content: string, key: string) =>
  writeRecord(place, [...without([key]), { content, key, at: Date.now() }])
export function removeUnconfirmed(...keys: string[]) {
  if (list().some(({ key }) => keys.includes(key))) writeRecord(place, without(keys))
}
