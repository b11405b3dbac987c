/*
 * Renders credential events as a list, one row for each event, or a note if there are none. A row
 * tells whose password or PIN it was, what was done to it and by whom, and when and on which
 * device. The device name is worked out from the stored user agent by matching it first against
 * operating systems and then against browsers.
 */
import { Hash, KeyRound } from 'lucide-react'
import { matchUserAgent } from '../../../contract/users/browsers.ts'
import type { CredentialEvent } from '../../../contract/users/users.ts'
import { formatDateTime } from '../../foundation/format/index.ts'
import { DotSeparated, EmptyNote } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

export function CredentialList({ rows }: { rows: CredentialEvent[] }) {
  if (!rows.length) return <EmptyNote text="cred.none" />
  return (
    <ul data-testid="cred-list" className="card divide-y divide-line">
      {rows.map((event) => (
        <EventRow key={event.id} {...event} />
      ))}
    </ul>
  )
}

/**
 * Looked up by the event's kind. A new kind needs an entry here, because EventRow destructures the
 * result and would throw on undefined.
 */
const kindStyles = {
  pin: { icon: Hash, tone: 'bg-khata-tint text-khata' },
  password: { icon: KeyRound, tone: 'bg-emerald-tint text-emerald-deep' },
}

/**
 * The name of the person who acted appears only if that was the owner and his name is known, as in
 * "by the owner (Bilal)"; otherwise the line ends after "by the owner". The bdi elements keep a
 * name in a right-to-left script from reordering the text next to it.
 */
function EventRow({ kind, action, user_name, role, by_kind, by_name, at, user_agent }: CredentialEvent) {
  const { pick, cls } = useUiLanguage()
  const { icon: Icon, tone } = kindStyles[kind]
  return (
    <li className="flex items-center gap-3 px-4 py-3">
      <span className={`grid size-10 shrink-0 place-items-center rounded-full ${tone}`}>
        <Icon size={20} />
      </span>
      <div className={`min-w-0 flex-1 break-words ${cls('md')}`}>
        <p>
          <bdi className="font-bold">{user_name}</bdi>
          <span className={`text-muted ${cls('sm')}`}> · {pick(`staff.roles.${role}`)}</span>
        </p>
        <p>
          {pick(`cred.kind.${kind}`)} — {pick(`cred.action.${action}`)} · {pick(`cred.by.${by_kind}`)}
          {by_kind === 'owner' && by_name && (
            <>
              {' '}
              (<bdi>{by_name}</bdi>)
            </>
          )}
        </p>
        <p className="text-xs text-muted">
          <span className="number">
            <DotSeparated>
              {formatDateTime(at)}
              {shortDeviceName(user_agent)}
            </DotSeparated>
          </span>
        </p>
      </div>
    </li>
  )
}

// The first match counts: the user agent of Edge also contains "Chrome" and "Safari".
const systems = { Android: 'Android', iPhone: 'iPhone', iPad: 'iPhone', Windows: 'Windows', 'Mac OS': 'Mac' }
/**
 * The order matters here too: an agent with "Chrome/120.0 Safari/537.36 Edg/120.0" must meet the
 * Edge mark first.
 */
const browsers = { 'Edg/': 'Edge', 'Chrome/': 'Chrome', 'Firefox/': 'Firefox', 'Safari/': 'Safari' }

/** Returns a short name for a browser's user agent: "Android · Chrome". */
export const shortDeviceName = (userAgent: string | null): string =>
  [systems, browsers].flatMap((marks) => matchUserAgent(marks, userAgent ?? '') ?? []).join(' · ')
