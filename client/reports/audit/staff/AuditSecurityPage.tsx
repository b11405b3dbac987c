/*
 * Gives the owner a list of security events for the audit period, and everyone else a short note.
 * The role is checked before `Security` is mounted, and `Security` is what fetches. It reads the
 * period and the kind from the search parameters and hands one response to the filter chips, the
 * card by employee and the event list. Tapping a chip only changes the parameters: the request
 * path follows from them, so the server does the filtering and not this code.
 */
import { Lock, UsersRound } from 'lucide-react'
import { useNavigate } from 'react-router'
import { translateSecurityLabel } from '../../../../contract/money/account-names.ts'
import type { AuditSecurity, SecurityEvent } from '../../../../contract/reports/audit-staff.ts'
import { translateUnitNote } from '../../../../contract/words/stored-texts.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useSession } from '../../../foundation/connection/session.ts'
import { formatDateTime } from '../../../foundation/format/index.ts'
import {
  Badge,
  Card,
  ChoiceChips,
  DotSeparated,
  EmptyNote,
  HelpBefore,
  ListRow,
  LoadState,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { activityLabel, entityLabel } from '../../../settings/staff/activityLabel.ts'
import {
  AuditLayout,
  DotSeparatedLines,
  formatReportNumber,
  InlineNumber,
  MutedLine,
  NewestOnlyNote,
  useAuditPeriodState,
  useAuditSearchParams,
} from '../frame/index.ts'
import { FlagPill, KindCounts } from './Flags.tsx'
import { securityKindLabel, securityKinds } from './securityKinds.ts'

/** Lists everything in the period that broke a rule or changed a price, such as discounts, sales below cost and deleted bills. */
export function AuditSecurityPage() {
  // Without a loaded `me` the comparison is false, so the note is also shown when no user is
  // known. The fetching hook has to stay in `Security`: a hook can't be skipped conditionally, so
  // if it were moved up here, the request would be sent for other roles too.
  const isOwner = useSession((session) => session.me?.user.role === 'owner')
  return (
    <AuditLayout>
      {isOwner ? <Security /> : <EmptyNote icon={<Lock />} text="audit.sec.ownerOnly" />}
    </AuditLayout>
  )
}

/**
 * Tapping the chosen chip again gives `null` and so removes the filter. The chip for all events
 * has the value `''`, which is read back as no filter. The note under the list compares the rows
 * received with the count of the chosen kind, or with the overall total if no kind is chosen. A
 * kind that has no count is taken as 0 there.
 */
function Security() {
  const { pick } = useUiLanguage()
  const { query } = useAuditPeriodState()
  const [params, changeParams] = useAuditSearchParams()
  // `||` and not `??`, so that an empty `kind=` in the address also means all kinds.
  const kind = params.get('kind') || null
  // The kind comes from the address and may hold any characters, so it is encoded: a `&` in it
  // would otherwise start another parameter. With `void` the path ends in `&kind=void`; with
  // `null` the parameter is left out completely.
  const { data, error, refetch } = useShopQuery(
    `/api/v1/shop-audit/security?${query}${kind ? `&kind=${encodeURIComponent(kind)}` : ''}`,
  )
  // Used in both returns below, so the hint stays in place when the loaded data replaces the
  // loading state.
  const hint = <MutedLine help="audit.security">{pick('audit.sec.hint')}</MutedLine>
  // Missing data means either still loading or failed. `LoadState` gets the error to tell them
  // apart, and `refetch` to try again.
  if (!data)
    return (
      <>
        {hint}
        <LoadState error={error} retry={refetch} />
      </>
    )

  // The wider type allows a lookup by any string, because the kind in the address needn't be a
  // known one. A kind whose count is 0 or missing gets no chip: kinds `discount` and `void` with
  // counts `{ void: 1 }` give only the chips "All · 1" and "Voided · 1".
  const counts: Partial<Record<string, number>> = data.counts
  return (
    <>
      {hint}
      <div data-testid="sec-kinds">
        <HelpBefore help="audit.security.kinds">
          <ChoiceChips<string>
            options={[
              { value: '', text: { en: `${pick('common.all')} · ${data.total}` } },
              ...data.kinds
                .filter((eventKind) => counts[eventKind])
                .map((eventKind) => ({
                  value: eventKind,
                  text: { en: `${pick(securityKindLabel(eventKind))} · ${counts[eventKind]}` },
                  help: securityKinds[eventKind]?.help,
                })),
            ]}
            value={kind ?? ''}
            onChange={(tappedKind) => changeParams({ kind: tappedKind === kind ? null : tappedKind })}
          />
        </HelpBefore>
      </div>
      <ByEmployee {...data} />
      <div data-testid="sec-rows">
        <VirtualRows rows={data.rows} keyOf={(_, index) => index} empty="audit.sec.none">
          {(row) => <EventRow row={row} />}
        </VirtualRows>
      </div>
      <NewestOnlyNote shownCount={data.rows.length} totalCount={kind ? (counts[kind] ?? 0) : data.total} />
      <MutedLine>{pick('audit.sec.notes')}</MutedLine>
    </>
  )
}

/**
 * Takes the whole response but uses only the employees and the limits. The limits are merely
 * displayed here, as in "Discount ≥ 5" for `{ discount: 5 }`; which kinds an employee is flagged
 * for is read from his `flags` and not worked out from the counts. Without employees the card
 * stays and shows a dash.
 */
function ByEmployee({ by_user, flag_at }: AuditSecurity) {
  const { pick, cls } = useUiLanguage()
  return (
    <Card testid="sec-users" icon={<UsersRound />} title="audit.sec.byUser" help="audit.security.byUser">
      <div className="divide-y divide-line border-b border-line">
        {by_user.map(({ user_id, user_name, flags, kinds }) => (
          <div key={user_id} className="flex flex-wrap items-center gap-x-3 gap-y-1 py-2.5 first:pt-0">
            <bdi className="font-bold">{user_name}</bdi>
            {flags.length > 0 && (
              <FlagPill
                text={`${pick('audit.sec.flagged')}: ${flags.map((kind) => pick(securityKindLabel(kind))).join(', ')}`}
              />
            )}
            <span className={`w-full text-muted wide:ms-auto wide:w-auto ${cls('sm')}`}>
              <KindCounts flags={flags} kinds={kinds} />
            </span>
          </div>
        ))}
        {!by_user.length && <div className="pb-2.5 text-muted">—</div>}
      </div>
      <MutedLine help="audit.security.flagged">
        {pick('audit.sec.flagHint')}{' '}
        <DotSeparated>
          {Object.entries(flag_at).map(([kind, limit]) => (
            <span key={kind} className="whitespace-nowrap">
              {pick(securityKindLabel(kind))} ≥ <InlineNumber>{limit}</InlineNumber>
            </span>
          ))}
        </DotSeparated>
      </MutedLine>
    </Card>
  )
}

/**
 * Where a tap on an event leads, by the type of its link. Payments and expenses ignore the ID and
 * open their list. The table is partial, so a type that is not in it gives `undefined`, and the
 * row then can't be tapped.
 */
const recordPaths: Partial<Record<string, (id: string) => string>> = {
  device: (id) => `/stock/${id}`,
  invoice: (id) => `/sales/${id}`,
  purchase: (id) => `/purchases/${id}`,
  party: (id) => `/parties/${id}`,
  payment: () => '/payments',
  expense: () => '/expenses',
}

/**
 * If neither value is a string, both are formatted as numbers, and `null` becomes a dash: `null`
 * and 45000 give "— → 45,000". One string is enough to switch to plain text for both, so a number
 * next to it would appear without separators.
 */
function ValueChange({ before, after }: Pick<SecurityEvent, 'before' | 'after'>) {
  if (typeof before !== 'string' && typeof after !== 'string')
    return <InlineNumber>{`${formatReportNumber(before)} → ${formatReportNumber(after)}`}</InlineNumber>
  // Isolate both values. Otherwise two Urdu names would change places, and the arrow would point the wrong way.
  return (
    <span dir="ltr">
      <bdi>{before ?? '—'}</bdi> → <bdi>{after ?? '—'}</bdi>
    </span>
  )
}

/**
 * The change of value is shown unless both sides are `null`; a 0 on either side still counts as a
 * value. The same goes for the amount: 0 is shown, `null` is not, and a negative amount is
 * coloured. `ref` is left out if it equals the label, so a bill called INV-7 is not named twice.
 */
function EventRow({ row }: { row: SecurityEvent }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const { kind, label, ref, before, after, amount, link, log_entry } = row
  // Stays empty if the event has no link or its type has no path. The spread below then adds no
  // `onClick` at all, so that the row isn't offered as something to tap.
  const recordPath = link && recordPaths[link.type]?.(link.id)
  return (
    <ListRow
      wrap
      {...(recordPath && { onClick: () => navigate(recordPath) })}
      title={
        <>
          <Badge text={securityKindLabel(kind)} tone={securityKinds[kind]?.tone ?? 'muted'} />
          <DotSeparatedLines>
            {/* The badge only says "Admin action", so add what was done. */}
            {kind === 'security' && log_entry && pick(activityLabel('action', log_entry.action))}
            {kind !== 'pin_wrong' && log_entry && pick(entityLabel(log_entry))}
            {pick(translateSecurityLabel(row))}
            {ref && ref !== label && (
              <InlineNumber className="text-xs font-normal text-muted">{ref}</InlineNumber>
            )}
          </DotSeparatedLines>
        </>
      }
      sub={
        <DotSeparated>
          {row.user_name ?? '—'}
          <InlineNumber>{formatDateTime(row.at)}</InlineNumber>
          {(before ?? after) !== null && <ValueChange before={before} after={after} />}
          {row.reason && pick(translateUnitNote(row.reason))}
          {row.approved_by && `${pick('unit.approved')}: ${row.approved_by}`}
        </DotSeparated>
      }
      right={
        amount !== null && (
          <InlineNumber className={`font-bold ${amount < 0 ? 'text-payable' : ''}`}>{amount}</InlineNumber>
        )
      }
    />
  )
}
