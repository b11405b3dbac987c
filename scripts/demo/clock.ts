/**
 * Lets this process live on another day. Whatever asks for the time here gets that day's: the server's rules, and the
 * embedded database with them. So half a year of entries is made by the ordinary requests, each at its own moment,
 * and no request from outside can ask for more than usual. (A database elsewhere keeps its own clock. There, too,
 * everything counts on its day; only when it was typed in reads today.)
 */
export function fakeClock(start: Date) {
  const RealDate = Date
  let ahead = start.getTime() - RealDate.now()
  const now = () => RealDate.now() + ahead
  globalThis.Date = new Proxy(RealDate, {
    construct: (date, given, as) => Reflect.construct(date, given.length ? given : [now()], as),
    get: (date, name) => (name === 'now' ? now : Reflect.get(date, name)),
  })
  return {
    /** From there the clock goes on by itself. It never goes back: what comes later is written later. */
    goTo(moment: Date) {
      ahead += Math.max(0, moment.getTime() - now())
    },
    giveBack() {
      globalThis.Date = RealDate
    },
  }
}
