/**
 * Sets another date for this process, so that half a year of records can be made with ordinary requests.
 *
 * A separate PostgreSQL server has its own clock. In its database, all records seem to have been entered today.
 */
export function fakeClock(start: Date) {
  const RealDate = Date
  let offset = start.getTime() - RealDate.now()
  const now = () => RealDate.now() + offset
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, args, newTarget) =>
      Reflect.construct(target, args.length ? args : [now()], newTarget),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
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
