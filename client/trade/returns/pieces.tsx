import { Square, SquareCheck } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import type { ChangePreview } from '../../../contract/corrections.ts'
import type { ReturnReason } from '../../../contract/trade/returns.ts'
import { refreshShopData } from '../../foundation/connection/queries.ts'
import { ChangePreviewPanel, isPreviewStale } from '../../foundation/corrections/index.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  BottomBar,
  Button,
  ChoiceChips,
  ErrorNote,
  IgnoreEarlyTaps,
  ListRow,
  LoadState,
  type MutationState,
} from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'

/* Components for both kinds of returns: from customers, and to sellers. */

interface LineProps {
  title: ReactNode
  sub: ReactNode
  right: ReactNode
  isSelected: boolean
  /** `undefined`: the line was returned before and can't be selected. */
  onToggle?: (() => void) | undefined
}

export const SelectableLine = ({ isSelected, onToggle, ...rowProps }: LineProps) => (
  <ListRow
    wrap
    {...rowProps}
    {...(onToggle ? { onClick: onToggle, isSelected } : { voided: true })}
    icon={
      isSelected ? <SquareCheck size={26} /> : <Square size={26} className={onToggle ? '' : 'invisible'} />
    }
    iconTone={isSelected ? 'text-emerald-deep' : 'text-muted'}
  />
)

interface ReasonProps<Code> {
  label: TextValue
  help?: HelpTerm
  codes: readonly Code[]
  value: Code | null
  onChange: (code: Code | null) => void
}

/** Chooses one reason or none. A second tap deselects it. */
export const ReturnReasonChips = <Code extends ReturnReason>({
  codes,
  value,
  onChange,
  ...chipsProps
}: ReasonProps<Code>) => (
  <ChoiceChips<Code>
    {...chipsProps}
    options={codes.map((code) => ({ value: code, text: returnReasonText(code) }))}
    value={value ?? undefined}
    onChange={(code) => onChange(code === value ? null : code)}
  />
)

export const returnReasonText = (code: ReturnReason | null): TextValue => `ret.reason.${code ?? 'none'}`

/**
 * Shows how much the customer gets back for a return, and how much the shop keeps. If `refund` is negative, the customer has to
 * give that amount back to the shop.
 */
export function RefundAmounts({ refund, kept }: { refund: number; kept: number }) {
  const { pick } = useUiLanguage()
  return (
    <>
      {refund !== 0 && (
        <span className="block text-ink">
          {pick(refund > 0 ? 'counter.giveBackCustomer' : 'ret.takeBack')}
          <b className="number block text-3xl font-extrabold">{formatMoney(Math.abs(refund))}</b>
        </span>
      )}
      {kept >= 1 && (
        <span className="block text-ink">
          {pick('counter.cut')}: <b className="number">{formatMoney(kept)}</b>
        </span>
      )}
    </>
  )
}

interface ReturnPreviewProps {
  preview: { data?: ChangePreview; error?: unknown; loading: boolean; refetch: () => void }
  saveMutation: MutationState
  /** Saves with the token of the preview that the user sees. */
  save: (token: string | undefined) => Promise<unknown>
  onBack: () => void
  /** Hides the confirm button while the preview lists blockers. */
  hidesConfirmIfBlocked?: boolean
}

/** Shows the server's preview of a return. If the records change in the meantime, shows a new preview instead of saving. */
export function ConfirmReturnPreview({
  preview,
  saveMutation,
  save,
  onBack,
  hidesConfirmIfBlocked,
}: ReturnPreviewProps) {
  const [hasPreviewChanged, setHasPreviewChanged] = useState(false)
  const { data, error, loading, refetch } = preview
  // If the preview fails, the bill may have been deleted. Reload the shop's data, so that the page under this sheet shows that.
  useEffect(() => {
    if (error) void refreshShopData()
  }, [error])
  const confirm = () =>
    save(data?.token).catch((failure) => {
      if (!isPreviewStale(failure)) return
      setHasPreviewChanged(true)
      refetch()
      void refreshShopData()
    })
  return (
    // If the amounts change, ignore taps for a moment, so that the user can read them first.
    <IgnoreEarlyTaps key={data?.token}>
      <div className="space-y-3">
        {error ? (
          <LoadState error={error} retry={refetch} />
        ) : (
          <ChangePreviewPanel pv={data} loading={loading} changed={hasPreviewChanged} />
        )}
        <BottomBar>
          <div className="w-full space-y-2">
            <ErrorNote error={isPreviewStale(saveMutation.error) ? null : saveMutation.error} />
            {!(hidesConfirmIfBlocked && data?.ok === false) && (
              <Button
                type="button"
                full
                text="ret.cf.confirm"
                loading={saveMutation.isPending}
                disabled={!data || loading}
                onClick={confirm}
              />
            )}
            <Button
              type="button"
              full
              variant="ghost"
              size="md"
              text="ret.pv.back"
              disabled={saveMutation.isPending}
              onClick={onBack}
            />
          </div>
        </BottomBar>
      </div>
    </IgnoreEarlyTaps>
  )
}
