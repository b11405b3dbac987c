import { readRecord, writeRecord } from './localStorage.ts'

/*
 * New entries that were sent, but whose result the user hasn't seen. They are stored on the device, because the page may be
 * closed before the answer arrives.
 */

interface Unanswered {
  content: string
  key: string
  at: number
}
const place = 'veltora.unanswered'
/**
 * An unconfirmed entry is forgotten after half an hour (here in milliseconds). If the user then enters the same again, it counts
 * as a new entry.
 */
const longestDoubt = 30 * 60_000

const list = () => (readRecord<Unanswered[]>(place) ?? []).filter(({ at }) => Date.now() - at < longestDoubt)
const without = (keys: string[]) => list().filter(({ key }) => !keys.includes(key))

export const findUnconfirmed = (content: string) => list().find((one) => one.content === content)?.key
export const addUnconfirmed = (content: string, key: string) =>
  writeRecord(place, [...without([key]), { content, key, at: Date.now() }])
export function removeUnconfirmed(...keys: string[]) {
  if (list().some(({ key }) => keys.includes(key))) writeRecord(place, without(keys))
}
