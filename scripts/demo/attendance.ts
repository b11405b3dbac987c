import type { DemoPart } from './days.ts'
import { createSeededRandom } from './seeded-random.ts'

/** The staff check in and out. Sometimes the technician is absent or leaves early, and the owner records that. */
export const attendance: DemoPart = async ({ owner, manager, salesmen, technician }) => {
  const random = createSeededRandom('attendance')
  const users = await owner.get<{ id: string; phone: string }[]>('/staff')
  const randomDelay = () => (random.chance(0.5) ? 0.1 : 0) + (random.chance(0.3) ? 0.35 : 0)
  return (day) => {
    for (const colleague of [manager, ...salesmen, technician]) {
      const { id } = users.find(({ phone }) => phone === colleague.phone)!
      const planCorrection = (status: string, note: string) =>
        day.planAt(21, () => owner.put(`/attendance/${id}/${day.date}`, { status, note }))
      // Only the technician takes days off, because somebody must always be at the counter.
      if (colleague === technician && random.chance(0.12)) {
        if (random.chance(0.7)) planCorrection('leave', 'Gone to his village')
        else planCorrection('absent', 'Did not call')
        continue
      }
      const isHalfDay = colleague === technician && random.chance(0.1)
      day.planAt(10 + randomDelay(), () => colleague.post('/attendance/check-in', {}))
      if (isHalfDay) planCorrection('half', 'At the doctor')
      if (!day.isToday)
        day.planAt((isHalfDay ? 15 : 22) + randomDelay(), () => colleague.post('/attendance/check-out', {}))
    }
  }
}
