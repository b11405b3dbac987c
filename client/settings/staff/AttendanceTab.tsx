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
  const periodQuery = rangeQuery(range)
  const summary = useShopQuery(`/api/v1/attendance/summary?${periodQuery}`)
  const [openedRow, setOpenedRow] = useState<AttendanceSummaryRow>()
  return (
    <>
      <PeriodPicker size="sm" value={range} onChange={setRange} />
      <PersonCards query={summary} empty="hazri.noRows">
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

function useDaysQuery(userId: string, range: DateRange | null) {
  const periodQuery = range && rangeQuery(range)
  return useShopQuery(periodQuery ? `/api/v1/attendance?${periodQuery}&user_id=${userId}` : null)
}

type AttendanceMark = Pick<AttendanceDay, 'status' | 'note'>

/** Records somebody's attendance on a day, or changes what is already saved for that day. */
function AttendanceForm({ userId }: { userId: string }) {
  const today = useToday()
  const [chosenDay, setChosenDay] = useState<DayOrOffset>(0)
  const day = resolveDay(chosenDay)
  const [changes, setChanges] = useState<Partial<AttendanceMark>>({})
  // Don't request a day while its year is still being typed.
  const isCompleteDate = day >= '2000' && day <= today
  const savedDays = useDaysQuery(userId, isCompleteDate ? { from: day, to: day } : null)
  const { status = 'present', note = null } = { ...savedDays.data?.[0], ...changes }
  const write = useShopMutation('PUT', () => `/api/v1/attendance/${userId}/${day}`)
  const change = (newChanges: Partial<AttendanceMark>) => {
    if (write.isSuccess) write.reset()
    setChanges({ ...changes, ...newChanges })
  }
  const chooseDay = (newDay: string) => {
    // Changes that were saved for one day must not be filled in for the next one.
    if (write.isSuccess) setChanges({})
    write.reset()
    setChosenDay(newDay)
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
        {savedDays.error && <LoadState error={savedDays.error} retry={savedDays.refetch} />}
        <SaveButton
          mutation={write}
          text={write.isSuccess ? 'sec.saved' : 'common.save'}
          disabled={!savedDays.data}
        />
      </Form>
    </Card>
  )
}

function DayList({ userId, range }: { userId: string; range: DateRange }) {
  const { pick } = useUiLanguage()
  const { data: days, error, refetch } = useDaysQuery(userId, range)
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
