import { useSyncExternalStore } from 'react'
import { businessDayOf, type Day } from '../../contract/days.ts'
import { localDate } from './format/dates.ts'

/*
 * A page stays open for days: on a till that is never switched off, or on a phone that was locked at night. What was chosen by
 * its name, such as "Tomorrow" or "This month", is therefore kept by its name, and its days are reckoned when they are drawn.
 */

/** Calls whenever somebody comes back to the page. */
export function onPageVisible(listener: () => void): () => void {
  const done = new AbortController()
  const heed = () => document.visibilityState === 'visible' && listener()
  document.addEventListener('visibilitychange', heed, { signal: done.signal })
  // A page that the browser brings back as it was left.
  window.addEventListener('pageshow', ({ persisted }) => persisted && heed(), { signal: done.signal })
  return () => done.abort()
}

/** At midnight, and when the night ends that the drawer counts to the evening before. */
export function onNewDay(listener: () => void): () => void {
  const now = () => `${localDate()} ${businessDayOf(new Date())}`
  let day = now()
  const heed = () => {
    if (day === now()) return
    day = now()
    listener()
  }
  // One timer until midnight would stand still while the machine sleeps.
  const clock = setInterval(heed, 60_000)
  const leave = onPageVisible(heed)
  return () => {
    clearInterval(clock)
    leave()
  }
}

/** The shop's day. A new one draws the component anew, with all that it reckons from today. */
export const useToday = (): Day => useSyncExternalStore(onNewDay, localDate)

/** So many days from today, where it was chosen by its name ("Tomorrow" is 1), or else its date. */
export type DayOrOffset = Day | number
export const resolveDay = (day: DayOrOffset): Day => (typeof day === 'number' ? localDate(day) : day)

/** The same for a field that shows it. */
export function useResolvedDay(day: DayOrOffset): Day {
  useToday()
  return resolveDay(day)
}
