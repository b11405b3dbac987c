import { Clock } from 'lucide-react'
import { useState } from 'react'
import type { AttendanceDay, AttendanceSummaryRow } from '../../../contract/users/attendance.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { clockTime, formatDate } from '../../foundation/format/index.ts'
import {
  Badge,
  BottomSheet,
  Card,
  CardList,
  DateField,
  EmptyNote,
  Form,
  ListRow,
  LoadState,
  SaveButton,
  SegmentedChoice,
  TextField,
} from '../../foundation/kit/index.ts'
import {
  type DateRange,
  PeriodPicker,
  rangeOfPreset,
  rangeQuery,
  useCurrentPeriodState,
} from '../../foundation/periods.tsx'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type DayOrOffset, resolveDay, useToday } from '../../foundation/today.ts'
import { AttendanceBadge, attendanceStatuses, PersonCard, PersonCards } from './PersonCard.tsx'

/** Shows the attendance (hazri) of all staff in a period. */
export function AttendanceTab() {
  const { pick } = useUiLanguage()
  const [range, setRange] = useCurrentPeriodState(useState(() => rangeOfPreset('month')))
  const period = rangeQuery(range)
  const summary = useShopQuery(`/api/v1/attendance/summary?${period}`)
  const [open, setOpen] = useState<AttendanceSummaryRow>()
  return (
    <>
      <PeriodPicker size="sm" value={range} onChange={setRange} />
      <PersonCards read={summary} empty="hazri.noRows">
        {(row) => (
          <PersonCard
            key={row.user_id}
            person={row}
            note={fillIn(pick('hazri.hours'), { h: row.hours })}
            badge={row.today ? <AttendanceBadge status={row.today} /> : <Badge text="hazri.notIn" />}
            figures={[
              ['hazri.st.present', row.present],
              ['hazri.st.half', row.half],
              ['hazri.st.leave', row.leave],
              ['hazri.st.absent', row.absent],
              ['hazri.missing', row.missing],
            ]}
            onClick={() => setOpen(row)}
          />
        )}
      </PersonCards>
      {open && (
        <BottomSheet open onClose={() => setOpen(undefined)} title={{ en: open.user_name }}>
          <div className="space-y-4">
            <MarkCard user={open.user_id} />
            <DayList user={open.user_id} range={range} />
          </div>
        </BottomSheet>
      )}
    </>
  )
}

function useDaysQuery(user: string, range: DateRange | null) {
  const period = range && rangeQuery(range)
  return useShopQuery(period ? `/api/v1/attendance?${period}&user_id=${user}` : null)
}

type Mark = Pick<AttendanceDay, 'status' | 'note'>

/** Records somebody's attendance on a day, or changes what is already saved for that day. */
function MarkCard({ user }: { user: string }) {
  const today = useToday()
  const [chosen, setDay] = useState<DayOrOffset>(0)
  const day = resolveDay(chosen)
  const [changes, setChanges] = useState<Partial<Mark>>({})
  // Don't request a day while its year is still being typed.
  const isDay = day >= '2000' && day <= today
  const stored = useDaysQuery(user, isDay ? { from: day, to: day } : null)
  const { status = 'present', note = null } = { ...stored.data?.[0], ...changes }
  const write = useShopMutation('PUT', () => `/api/v1/attendance/${user}/${day}`)
  const change = (more: Partial<Mark>) => {
    if (write.isSuccess) write.reset()
    setChanges({ ...changes, ...more })
  }
  const chooseDay = (chosen: string) => {
    // Changes that were saved for one day must not be filled in for the next one.
    if (write.isSuccess) setChanges({})
    write.reset()
    setDay(chosen)
  }
  return (
    <Card title="hazri.mark" help="staff.hazriMark">
      <Form focus={false} onSubmit={() => write.mutate({ status, note: note?.trim() || null })}>
        <DateField label="hazri.day" help="common.date" max={today} value={day} onChange={chooseDay} />
        <SegmentedChoice
          label="hazri.status"
          help="staff.hazriStatus"
          options={attendanceStatuses.map((value) => ({ value, text: `hazri.st.${value}` as const }))}
          value={status}
          onChange={(status) => change({ status })}
        />
        <TextField
          label="common.notes"
          help="common.notes"
          maxLength={300}
          value={note ?? ''}
          onChange={(note) => change({ note })}
        />
        {stored.error && <LoadState error={stored.error} retry={stored.refetch} />}
        <SaveButton
          write={write}
          text={write.isSuccess ? 'sec.saved' : 'common.save'}
          disabled={!stored.data}
        />
      </Form>
    </Card>
  )
}

function DayList({ user, range }: { user: string; range: DateRange }) {
  const { pick } = useUiLanguage()
  const { data: days, error, refetch } = useDaysQuery(user, range)
  if (!days) return <LoadState error={error} retry={refetch} />
  if (!days.length) return <EmptyNote text="hazri.noRows" />
  return (
    <CardList>
      {days.map(({ id, day, in_at, out_at, hours, note, status }) => (
        <ListRow
          key={id}
          wrap
          icon={<Clock size={18} />}
          title={<span className="number">{formatDate(day)}</span>}
          sub={
            in_at ? (
              <>
                <span className="number">
                  {out_at ? `${clockTime(in_at)} – ${clockTime(out_at)}` : clockTime(in_at)}
                </span>
                {hours !== null && (
                  <>
                    {' · '}
                    <bdi>{fillIn(pick('hazri.hours'), { h: hours })}</bdi>
                  </>
                )}
              </>
            ) : (
              note
            )
          }
          right={<AttendanceBadge status={status} />}
        />
      ))}
    </CardList>
  )
}
