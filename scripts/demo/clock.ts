/**
 * Sets another date for this process, so that half a year of records can be made with ordinary requests.
 *
 * A separate PostgreSQL server has its own clock. With it, all records seem to have been entered today.
 */
export function fakeClock(start: Date) {
  const RealDate = Date
  let offset = start.getTime() - RealDate.now()
  const now = () => RealDate.now() + offset
  globalThis.Date = new Proxy(RealDate, {
    construct: (date, args, newTarget) => Reflect.construct(date, args.length ? args : [now()], newTarget),
    get: (date, name) => (name === 'now' ? now : Reflect.get(date, name)),
  })
  return {
    /** Sets the clock forward to this time. It never goes back, so that later records have later timestamps. */
    goTo(moment: Date) {
      offset += Math.max(0, moment.getTime() - now())
    },
    restore() {
      globalThis.Date = RealDate
    },
  }
}
