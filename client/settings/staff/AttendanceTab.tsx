/*
 * Shows a summary of each person's attendance for a chosen period, and opens a sheet for one
 * person on a tap. The sheet holds a form that records a single day and, below it, the list of
 * that person's days in the same period. The tab owns the period and the opened person and hands
 * them down; the form and the list each talk to the server on their own.
 */
import { Clock } from 'lucide-react'
import { useState } from 'react'
import type { AttendanceStatus, AttendanceSummaryRow } from '../../../contract/users/attendance.ts'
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
  WithHelp,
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
  // Starts with the range of the month preset. The initial value is passed as a function, so it is
  // worked out only on the first render.
  const [range, setRange] = useCurrentPeriodState(useState(() => rangeOfPreset('month')))
  // Part of the query's address, so choosing another period loads another summary.
  const periodQuery = rangeQuery(range)
  const summary = useShopQuery(`/api/v1/attendance/summary?${periodQuery}`)
  // Undefined means that the sheet is closed. The row is the one that was tapped and isn't updated
  // by later fetches, which does no harm as long as only the user's id and name are read from it.
  const [openedRow, setOpenedRow] = useState<AttendanceSummaryRow>()
  // The sheet is rendered only while a row is opened. Closing it unmounts the form, so a status or
  // note chosen for one person can't carry over to the next. A row without a status for today gets
  // the badge "hazri.notToday" instead.
  return (
    <>
      <PeriodPicker size="sm" value={range} onChange={setRange} />
      <PersonCards query={summary} empty="hazri.noRows">
        {(row) => (
          <PersonCard
            key={row.user_id}
            person={row}
            note={fillIn(pick('hazri.hours'), { h: row.hours })}
            badge={row.today ? <AttendanceBadge status={row.today} /> : <Badge text="hazri.notToday" />}
            figures={[
              ['hazri.st.present', row.present],
              ['hazri.st.half', row.half],
              ['hazri.st.leave', row.leave],
              ['hazri.st.absent', row.absent],
              ['hazri.missing', row.missing],
            ]}
            onClick={() => setOpenedRow(row)}
          />
        )}
      </PersonCards>
      {openedRow && (
        <BottomSheet open onClose={() => setOpenedRow(undefined)} title={{ en: openedRow.user_name }}>
          <div className="space-y-4">
            <AttendanceForm userId={openedRow.user_id} />
            <DayList userId={openedRow.user_id} range={range} />
          </div>
        </BottomSheet>
      )}
    </>
  )
}

/** Records somebody's attendance on a day. It replaces what is already saved for that day. */
function AttendanceForm({ userId }: { userId: string }) {
  // Serves as the upper limit of the date field, so that it offers no future days.
  const today = useToday()
  // Holds an offset and not a date until the user picks a day, so the day is worked out again on
  // each render.
  const [chosenDay, setChosenDay] = useState<DayOrOffset>(0)
  const day = resolveDay(chosenDay)
  const [status, setStatus] = useState<AttendanceStatus>('present')
  const [note, setNote] = useState('')
  // The person and the day are both in the path, so saving the same day twice addresses the same
  // entry.
  const saveAttendance = useShopMutation('PUT', () => `/api/v1/attendance/${userId}/${day}`)
  // Status and note are sent together each time. The note is trimmed first: " late " is sent as
  // "late", and one of only spaces as null. Without a day the path would be incomplete, so saving
  // is then disabled. The form doesn't load what is already saved; it starts with "present" and an
  // empty note.
  return (
    <Card title="hazri.mark" help="staff.hazriMark">
      <Form focus={false} onSubmit={() => saveAttendance.mutate({ status, note: note.trim() || null })}>
        <DateField label="hazri.day" help="common.date" max={today} value={day} onChange={setChosenDay} />
        <WithHelp help="staff.hazriStatus">
          <SegmentedChoice
            options={attendanceStatuses.map((value) => ({ value, text: `hazri.st.${value}` as const }))}
            value={status}
            onChange={setStatus}
          />
        </WithHelp>
        <TextField label="common.notes" help="common.notes" maxLength={300} value={note} onChange={setNote} />
        <SaveButton mutation={saveAttendance} disabled={!day} />
      </Form>
    </Card>
  )
}

/**
 * Lists one person's days, using the tab's period so that the rows fit the figures in the summary.
 * A day with an arrival time shows its times, and its hours if they are known; without a departure
 * time only the arrival is shown. The note appears only on days without an arrival time.
 */
function DayList({ userId, range }: { userId: string; range: DateRange }) {
  const { pick } = useUiLanguage()
  const {
    data: days,
    error,
    refetch,
  } = useShopQuery(`/api/v1/attendance?${rangeQuery(range)}&user_id=${userId}`)
  // No data means that the query is still loading or has failed, and LoadState gets the error to
  // show which. This must come before the check for an empty list, which reads the length.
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
