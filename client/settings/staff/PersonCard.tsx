/*
 * Draws people as tappable cards and supplies the small attendance and initial-letter pieces that
 * go with them. The list component takes a query result and passes through three stages: load
 * state, empty note, then a grid filled by the caller's render function. That function normally
 * returns the card defined here, which holds no state and hands a tap back to its caller. The
 * attendance tones are one table from which both the list of statuses and the badge colours are
 * derived.
 */
import type { ReactNode } from 'react'
import type { AttendanceStatus } from '../../../contract/users/attendance.ts'
import type { Role } from '../../../contract/users/users.ts'
import { Badge, EmptyNote, LoadState, Text } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

interface ListProps<Row> {
  query: { data: Row[] | undefined; error: unknown; refetch: () => unknown }
  empty: TextValue
  children: (row: Row) => ReactNode
}

/** Shows a card for each member of the staff. On a desk, two cards are side by side. */
export function PersonCards<Row>({ query: { data, error, refetch }, empty, children }: ListProps<Row>) {
  // Missing data covers both loading and a failed first load. Once rows exist they stay on screen,
  // and a later error is not shown here.
  if (!data) return <LoadState error={error} retry={refetch} />
  if (!data.length) return <EmptyNote text={empty} />
  // The render function is passed straight to `map`, so the element it returns must carry its own
  // `key`.
  return <div className="grid grid-cols-1 gap-3 wide:grid-cols-2">{data.map(children)}</div>
}

interface Props {
  /**
   * Only an explicit `is_active: false` marks a person as disabled, so rows without the field show
   * no mark. `is_provider` takes precedence over `role` in the line under the name.
   */
  person: { user_name: string; role: Role; is_provider?: boolean; is_active?: boolean }
  /** Shown after the person's role. */
  note: ReactNode
  badge: ReactNode
  /** Five figures stand on one line, each above its label. Six stand on two lines, each below its label. */
  figures: [label: TextValue, value: string | number][]
  onClick: () => void
}

/**
 * Each figure uses its translated label as its key, so the labels of one card must differ in every
 * language.
 */
export function PersonCard({ person, note, badge, figures, onClick }: Props) {
  const { pick, cls } = useUiLanguage()
  return (
    <button
      type="button"
      onClick={onClick}
      className="card flex flex-col justify-between gap-3 p-3 text-start hover:shade"
    >
      <span className="flex w-full items-center gap-3">
        <span
          aria-hidden
          className="grid size-10 shrink-0 place-items-center rounded-full bg-emerald-tint font-bold text-emerald-deep"
        >
          {firstLetter(person.user_name)}
        </span>
        <span className="min-w-0 flex-1">
          <span className={`block break-words ${cls('md')}`}>
            <bdi className="font-bold">{person.user_name}</bdi>
            {person.is_active === false && <span className="text-muted"> · {pick('staff.disabled')}</span>}
          </span>
          <span className={`block text-muted ${cls('sm')}`}>
            {pick(person.is_provider ? 'staff.provider' : `staff.roles.${person.role}`)} · {note}
          </span>
        </span>
        {badge}
      </span>
      <span
        className={`grid w-full gap-1.5 ${figures.length === 5 ? 'grid-cols-5 *:flex-col-reverse' : 'grid-cols-3'}`}
      >
        {figures.map(([label, value]) => (
          <span
            key={pick(label)}
            className="flex min-w-0 flex-col items-center justify-between gap-1 rounded-control bg-ground px-1 py-1.5"
          >
            <Text text={label} size="sm" tone="muted" align="center" />
            <span className="number text-center text-sm font-bold">{value}</span>
          </span>
        ))}
      </span>
    </button>
  )
}

/**
 * Spreading splits by code point, so a first character made of two UTF-16 units is not cut in
 * half. An empty name gives `undefined`, which React renders as nothing.
 */
export const firstLetter = (name: string) => [...name][0]?.toUpperCase()

const attendanceTones = { present: 'ok', half: 'warn', leave: 'ink', absent: 'bad' } as const

/**
 * `Object.keys` keeps the order of the table: present, half, leave, absent. Reordering the table
 * reorders this list too.
 */
export const attendanceStatuses = Object.keys(attendanceTones) as AttendanceStatus[]

export const AttendanceBadge = ({ status }: { status: AttendanceStatus }) => (
  <Badge text={`hazri.st.${status}`} tone={attendanceTones[status]} />
)
