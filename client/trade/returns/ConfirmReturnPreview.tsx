import { useEffect, useState } from 'react'
import type { ChangePreview } from '../../../contract/corrections.ts'
import { refreshShopData } from '../../foundation/connection/queries.ts'
import { ChangePreviewPanel, isPreviewStale } from '../../foundation/corrections/index.ts'
import {
  BottomBar,
  Button,
  ErrorNote,
  IgnoreEarlyTaps,
  LoadState,
  type MutationState,
} from '../../foundation/kit/index.ts'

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
