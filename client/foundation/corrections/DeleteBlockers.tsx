import { TriangleAlert } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { DeleteBlocker, VoidableKind } from '../../../contract/corrections.ts'
import { ApiError } from '../connection/requests.ts'
import { formatReportMoney, toNumber } from '../format/index.ts'
import { DirChevron, Notice, Text } from '../kit/index.ts'
import { buildTextKey, currentTranslator, fillIn, translator } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useUncachedQuery } from './uncachedQuery.ts'

interface Props {
  kind: VoidableKind
  id?: string
  /** Shows what prevents an edit instead of a delete. */
  isForEdit?: boolean
  /** Called before another screen opens, to close the sheet. */
  onGo?: () => void
}

/** Blockers that the user can't remove, so the notice doesn't ask him to. */
const permanentBlockers: DeleteBlocker['code'][] = ['went_out_and_back', 'lab_charge_booked']

/** Lists the blockers that the user must remove before he can delete or edit a record. */
export function DeleteBlockers({ kind, id, isForEdit = false, onGo }: Props) {
  const { pick, cls, dir } = useUiLanguage()
  const navigate = useNavigate()
  const { data: deleteCheck } = useUncachedQuery({
    url: id ? `/api/v1/delete-check/${kind}/${id}${isForEdit ? '?to_edit=true' : ''}` : null,
  })
  if (!deleteCheck || deleteCheck.ok || !deleteCheck.blockers?.length) return null
  const hasPermanentBlocker = deleteCheck.blockers.some(({ code }) => permanentBlockers.includes(code))
  return (
    <div
      role="alert"
      dir={dir}
      data-testid="delete-blockers"
      className="space-y-2 rounded-control border border-gold/50 bg-gold-tint px-4 py-3"
    >
      <div className="flex items-center gap-2">
        <TriangleAlert size={18} className="shrink-0 text-gold" />
        <Text text={hasPermanentBlocker ? 'delchk.inTheWay' : 'delchk.title'} bold />
      </div>
      {!hasPermanentBlocker && (
        <Text text={isForEdit ? 'delchk.edit.intro' : 'delchk.intro'} size="sm" tone="muted" />
      )}
      <ul className="divide-y divide-gold/30">
        {deleteCheck.blockers.map((blocker, i) => (
          <li
            key={i}
            data-testid={`blocker-${blocker.code}`}
            className={`flex items-center gap-3 py-2 ${cls('md')}`}
          >
            <span className="min-w-0 flex-1">
              {blockerText(blocker, isForEdit ? ['edit', 'undo'] : ['undo'])}
            </span>
            {blocker.to && (
              <button
                type="button"
                data-testid="blocker-open"
                onClick={() => {
                  onGo?.()
                  navigate(blocker.to!)
                }}
                className="flex min-h-11 shrink-0 items-center gap-1 rounded-control bg-ink ps-3.5 pe-2 font-semibold text-white"
              >
                {pick('delchk.open')}
                <DirChevron />
              </button>
            )}
          </li>
        ))}
      </ul>
    </div>
  )
}

/** Lists the reasons that the server gave for refusing a correction. */
export function RefusalBlockers({ error }: { error: unknown }) {
  const details = error instanceof ApiError ? (error.details as { blockers?: DeleteBlocker[] }) : null
  return details?.blockers?.map((blocker, i) => <Notice key={i}>{blockerText(blocker, ['undo'])}</Notice>)
}

type TextVariants = ('edit' | 'undo' | 'back')[]

/**
 * Returns the text for a reason against a delete. `variants` selects a special text, for example if the user wants to edit the
 * record instead. The texts under `delchk.c` are the general ones, for blockers without a special text.
 */
export function blockerText(
  { code, phone, who, ref, amount }: DeleteBlocker,
  variants: TextVariants = [],
): string {
  // If a newer server sends a code that this release doesn't know, show a general text.
  const keys = [...variants, 'c'].map((variant) => buildTextKey(`delchk.${variant}.`, code))
  const text = currentTranslator()(keys.find((key) => translator.has(key)) ?? 'delchk.c.not_in_shop')
  return fillIn(text, {
    phone: phone || '—',
    who: who || '—',
    ref: ref || '—',
    amount: amount == null ? '—' : formatReportMoney(toNumber(amount)),
  })
}
