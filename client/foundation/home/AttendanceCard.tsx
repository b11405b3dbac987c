/*
 * Shows the user's attendance record for today and offers the one step that comes next. The two
 * times in the record drive everything: the status text, the button's label and colour, and the
 * request that a tap sends. Once there is a check-out time, a badge replaces the button. A failed
 * request shows its error below the card.
 */
import { Clock } from 'lucide-react'
import { useShopQuery } from '../connection/queries.ts'
import { useShopMutation } from '../connection/shopMutation.ts'
import { clockTime } from '../format/dates.ts'
import { Badge, Button, ErrorNote, HelpButton, Text, tints } from '../kit/index.ts'
import { fillIn } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

/** Lets the user check in when he comes to work, and check out when he leaves. */
export function AttendanceCard() {
  const { pick, cls } = useUiLanguage()
  const { data } = useShopQuery('/api/v1/attendance/today')
  const attendanceMutation = useShopMutation(
    'POST',
    (kind: 'check-in' | 'check-out') => `/api/v1/attendance/${kind}`,
    {
      // The body is empty because the path already says which step it is, and the client sends no
      // time of its own.
      body: () => ({}),
    },
  )
  // Without data there is no card at all, so the user can't tap a button before his state is
  // known.
  if (!data) return null

  // If there is no record yet, all three values are undefined, which leads to the "not in" text
  // and the check-in button.
  const { in_at, out_at, hours } = data.record ?? {}
  const isCheckedIn = in_at && !out_at
  // The hours are compared with null, so 0 hours still appear after the two times, while missing
  // hours add nothing.
  const status = !in_at
    ? pick('hazri.notIn')
    : isCheckedIn
      ? fillIn(pick('hazri.inAt'), { t: clockTime(in_at) })
      : fillIn(pick('hazri.inOut'), { a: clockTime(in_at), b: clockTime(out_at) }) +
        (hours == null ? '' : ` · ${fillIn(pick('hazri.hours'), { h: hours })}`)
  return (
    <div className="space-y-2">
      <section className="card flex flex-wrap items-center gap-3 p-3">
        <span
          className={`grid size-11 shrink-0 place-items-center rounded-control ${isCheckedIn ? tints.ok : 'bg-ground text-muted'}`}
        >
          <Clock size={22} />
        </span>
        <div className="min-w-0 flex-1 basis-24">
          <div className="flex items-center">
            <h2>
              <Text text="hazri.title" bold />
            </h2>
            <HelpButton term="counter.hazri" size="sm" />
          </div>
          <p className={`text-muted ${cls('sm')}`}>{status}</p>
        </div>
        {out_at ? (
          <Badge text="hazri.done" tone="ok" />
        ) : (
          <Button
            type="button"
            size="sm"
            text={isCheckedIn ? 'hazri.checkOut' : 'hazri.checkIn'}
            variant={isCheckedIn ? 'secondary' : 'primary'}
            loading={attendanceMutation.isPending}
            onClick={() => attendanceMutation.mutate(isCheckedIn ? 'check-out' : 'check-in')}
          />
        )}
      </section>
      <ErrorNote error={attendanceMutation.error} />
    </div>
  )
}
