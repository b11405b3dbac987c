import { useSyncExternalStore } from 'react'
import { businessDayOf, type Day } from '../../contract/days.ts'
import { localDate } from './format/dates.ts'

/*
 * A page can stay open for days, for example on a till that is never switched off. So a choice such as "Tomorrow" is stored as the
 * number of days from today, and its date is calculated at each render.
 */

/** Calls the listener whenever the user returns to the page. Returns a function that removes the listener. */
export function onPageVisible(listener: () => void): () => void {
  const controller = new AbortController()
  const handleVisibility = () => document.visibilityState === 'visible' && listener()
  document.addEventListener('visibilitychange', handleVisibility, { signal: controller.signal })
  // After "back", the browser may restore the page from memory as it was left. Call the listener then, too.
  window.addEventListener('pageshow', ({ persisted }) => persisted && handleVisibility(), {
    signal: controller.signal,
  })
  return () => controller.abort()
}

/** Calls the listener at midnight, and at 6 a.m., when the business day of the cash drawer ends. */
export function onNewDay(listener: () => void): () => void {
  const readCurrentDays = () => `${localDate()} ${businessDayOf(new Date())}`
  let previousDays = readCurrentDays()
  const checkForNewDay = () => {
    if (previousDays === readCurrentDays()) return
    previousDays = readCurrentDays()
    listener()
  }
  // Check every minute, because a single timer until midnight would stop while the device sleeps.
  const timer = setInterval(checkForNewDay, 60_000)
  const unsubscribe = onPageVisible(checkForNewDay)
  return () => {
    clearInterval(timer)
    unsubscribe()
  }
}

/** Returns today in the shop. At midnight, the component is rendered again, with everything that it calculates from today. */
export const useToday = (): Day => useSyncExternalStore(onNewDay, localDate)

/** A date, or a number of days from today. "Tomorrow" is stored as 1, so that it is still tomorrow after midnight. */
export type DayOrOffset = Day | number
export const resolveDay = (day: DayOrOffset): Day => (typeof day === 'number' ? localDate(day) : day)

/** Returns the day for a date or for a number of days from today, and renders the component again at midnight. */
export function useResolvedDay(day: DayOrOffset): Day {
  useToday()
  return resolveDay(day)
}
