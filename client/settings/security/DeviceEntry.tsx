/*
 * Draws one row about a user and a device, for both the list of sessions and the list of devices
 * that need approval. The caller supplies the icon, badges, times and buttons, while the row
 * arranges them and ties the buttons to the person they concern. `LabelledTime` is the usual
 * content for `times`.
 */
import { type ReactNode, useId } from 'react'
import type { Role } from '../../../contract/users/users.ts'
import { formatDateTime } from '../../foundation/format/index.ts'
import { LabelledByContext, tints } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

interface Props {
  /**
   * Only these fields are needed, so callers pass a whole session or device record. When `ip` is
   * null, the dot in front of it is left out too.
   */
  user: { user_name: string; role: Role; ip: string | null }
  device: string
  icon: ReactNode
  isHighlighted?: boolean
  /**
   * Takes the dark colour away from the name, which then inherits the muted colour of the block
   * around it.
   */
  isEnded?: boolean
  /**
   * A fragment counts as present even if nothing inside it is drawn, so its wrapper is then
   * rendered empty.
   */
  badges?: ReactNode
  times: ReactNode
  /** The buttons of the row. */
  children: ReactNode
}

/** A row of a `CardList` for a user on one of his devices. */
export function DeviceEntry({ user, device, icon, isHighlighted, isEnded, badges, times, children }: Props) {
  const { pick, cls } = useUiLanguage()
  // Gives each row its own pair of ids, ending in `who` and `when`. Both go to
  // `LabelledByContext`, separated by a space, because buttons with the same text in many rows
  // need the user, device and time to tell them apart.
  const idPrefix = useId()
  return (
    <div className="flex flex-col gap-2 p-4 @2xl/list:flex-row @2xl/list:items-center">
      <div className="min-w-0 flex-1 space-y-1">
        <div className="flex items-center gap-3">
          <span
            className={`grid size-10 shrink-0 place-items-center rounded-control ${isHighlighted ? tints.ok : 'bg-ground text-muted'}`}
          >
            {icon}
          </span>
          <div id={`${idPrefix}who`} className="min-w-0 flex-1 break-words text-muted">
            <div className={cls('md')}>
              <bdi className={`font-semibold ${isEnded ? '' : 'text-ink'}`}>{user.user_name}</bdi> ·{' '}
              {pick(`staff.roles.${user.role}`)}
            </div>
            <div className={cls('sm')}>
              <bdi>{device}</bdi>
              {user.ip && (
                <>
                  {' · '}
                  <span className="number">{user.ip}</span>
                </>
              )}
            </div>
          </div>
          {badges && <div className="flex flex-col items-end gap-1 @2xl/list:flex-row">{badges}</div>}
        </div>
        <div
          id={`${idPrefix}when`}
          className={`flex flex-wrap gap-x-4 text-muted @2xl/list:ps-13 ${cls('sm')}`}
        >
          {times}
        </div>
      </div>
      <div className="flex flex-wrap gap-2 @2xl/list:min-w-80 @2xl/list:justify-end">
        <LabelledByContext value={`${idPrefix}who ${idPrefix}when`}>{children}</LabelledByContext>
      </div>
    </div>
  )
}

/** Shows a time with its label: "Since 03-03-2025 10:15 AM". */
export function LabelledTime({ label, at }: { label: TextValue; at: string | null }) {
  // A null time goes on to `formatDateTime` unchanged, so that function decides what stands after
  // the label.
  const { pick } = useUiLanguage()
  return (
    <span>
      {pick(label)} <span className="number whitespace-nowrap">{formatDateTime(at)}</span>
    </span>
  )
}
