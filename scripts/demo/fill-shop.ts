import type { FastifyInstance } from 'fastify'
import { addDays, shopDay } from '../../contract/days.ts'
import { accounts } from './accounts.ts'
import { attendance } from './attendance.ts'
import { fakeClock } from './clock.ts'
import { type DemoPart, listOpenDays, timestampAtHour } from './days.ts'
import { expenses } from './expenses.ts'
import { khatas } from './khatas.ts'
import { lending } from './lending.ts'
import { reminders } from './reminders.ts'
import { repairs } from './repairs.ts'
import { type Credentials, createCredentials, createDemoShop, type Staff } from './staff.ts'
import { trade } from './trade/trade.ts'

/** The parts of the demo shop's life. A new part gets a file of its own, and is added to this list. */
const demoParts: DemoPart[] = [accounts, attendance, expenses, trade, khatas, lending, reminders, repairs]

interface Options {
  /** For how many days the shop has traded. */
  days: number
  /** Starts the server. The clock already shows the shop's first day. */
  openApp: () => Promise<FastifyInstance>
  onMonth?: (name: string) => unknown
}

/**
 * Creates a shop and simulates its days until now, with the requests that screens send. The shop is the same every time, except
 * for its password and PIN.
 */
export async function fillShop({
  days,
  openApp,
  onMonth,
}: Options): Promise<{ staff: Staff; credentials: Credentials }> {
  const now = new Date()
  const today = shopDay(now)
  const firstDay = addDays(today, -days)
  const clock = fakeClock(timestampAtHour(firstDay, 9))
  try {
    const credentials = createCredentials()
    const staff = await createDemoShop(await openApp(), credentials)
    const dayPlanners = []
    for (const preparePart of demoParts) dayPlanners.push(await preparePart(staff))
    for (const { day, plans } of listOpenDays(firstDay, now, today)) {
      if (day.number === 0 || day.coversDayOfMonth(1)) await onMonth?.(day.date.slice(0, 7))
      for (const planDay of dayPlanners) planDay(day)
      plans.sort((a, b) => a.moment.getTime() - b.moment.getTime())
      for (const { moment, action } of plans) {
        clock.goTo(moment)
        await action()
      }
    }
    return { staff, credentials }
  } finally {
    clock.restore()
  }
}
