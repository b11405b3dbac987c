import { useMutation } from '@tanstack/react-query'
import { CirclePause, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { HeldSale } from '../../../../contract/trade/held-sales.ts'
import type { Entry } from '../../../foundation/connection/entries.ts'
import { useOutbox } from '../../../foundation/connection/outbox.ts'
import { useShopQuery, waitForRefresh } from '../../../foundation/connection/queries.ts'
import { apiRequest } from '../../../foundation/connection/requests.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../../foundation/corrections/index.ts'
import { formatDateTime } from '../../../foundation/format/index.ts'
import {
  BottomSheet,
  Button,
  DotSeparated,
  EmptyNote,
  ErrorNote,
  IconButton,
  LoadState,
  MoneyAmount,
  Text,
  tints,
  WithHelp,
} from '../../../foundation/kit/index.ts'
import { fillIn } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { hasLines, type SaleDraft } from '../draft.ts'
import { type ResumedSale, resumeHeldSale, saleKeyOf, toHoldRequest } from './resume.ts'

/** Loads the held sales, without the one on the screen (`openedId`) and those that were sold offline and wait in the outbox. */
function useHeldSalesQuery(openedId: string | null) {
  // Always load the list again, because another device may have just held or sold one.
  const { data, ...query } = useShopQuery('/api/v1/sales/held', { staleTime: 0 })
  const waitingKeys = useOutbox(({ queue }) => queue).map(({ id }) => id)
  return {
    ...query,
    heldSales: data?.filter(
      (heldSale) => heldSale.id !== openedId && !waitingKeys.includes(saleKeyOf(heldSale)),
    ),
  }
}

interface ButtonProps {
  /** The held sale that is open on the screen. */
  openedId: string | null
  onClick: () => void
  disabled: boolean
}

export function HeldSalesButton({ openedId, onClick, disabled }: ButtonProps) {
  const count = useHeldSalesQuery(openedId).heldSales?.length
  if (!count) return null
  return (
    <WithHelp help="sale.held">
      <button
        type="button"
        // Disabled while scanned goods are being looked up. Otherwise they would be added to the held sale that the user opens.
        disabled={disabled}
        onClick={onClick}
        className={`flex min-h-12 w-full items-center gap-3 rounded-control px-4 transition hover:shade ${tints.khata}`}
      >
        <CirclePause size={20} className="shrink-0" />
        <Text text="hold.list" tone="inherit" bold className="flex-1" />
        <span className="number rounded-full bg-ink px-2.5 py-0.5 text-sm font-bold text-white">{count}</span>
      </button>
    </WithHelp>
  )
}

interface Props {
  /** The bill on the screen. If the user opens a held sale, this bill is held instead. */
  draft: SaleDraft
  total: number
  entry: Entry
  onResume: (resumed: ResumedSale, isPreviousBillHeld: boolean) => void
  onClose: () => void
}

export function HeldSalesSheet({ draft, total, entry, onResume, onClose }: Props) {
  const { pick, cls } = useUiLanguage()
  const { heldSales, error, refetch } = useHeldSalesQuery(draft.heldSaleId)
  const [saleToDelete, setSaleToDelete] = useState<HeldSale>()
  const heldSaleName = ({ label }: HeldSale) => label ?? pick('hold.noName')

  const holdMutation = useShopMutation('POST', () => '/api/v1/sales/held')
  const resumeMutation = useMutation({
    async mutationFn(heldSale: HeldSale) {
      const resumedSale = await resumeHeldSale(heldSale)
      if (hasLines(draft)) await holdMutation.mutateAsync(toHoldRequest(draft, total, entry))
      return resumedSale
    },
  })
  const resume = (heldSale: HeldSale) =>
    resumeMutation.mutate(heldSale, {
      onSuccess(resumedSale) {
        entry.key = saleKeyOf(heldSale)
        entry.isTypedAnew = false
        onResume(resumedSale, hasLines(draft))
      },
    })

  return (
    // Don't close the sheet while a held sale is being opened: the bill on the screen would stay there, although it may already
    // be held.
    <BottomSheet open onClose={() => resumeMutation.isPending || onClose()} title="hold.list">
      <div className="space-y-3">
        {!heldSales && <LoadState error={error} retry={refetch} />}
        {heldSales?.length === 0 && <EmptyNote text="hold.none" />}
        {heldSales?.map((heldSale) => (
          <div key={heldSale.id} className="card space-y-3 p-4">
            <div className="flex items-start justify-between gap-3">
              <div className={`min-w-0 text-muted ${cls('sm')}`}>
                <div className={`font-bold break-words text-ink ${cls('lg')}`}>
                  <bdi>{heldSaleName(heldSale)}</bdi>
                </div>
                <DotSeparated>
                  <span className="number">{formatDateTime(heldSale.created_at)}</span>
                  {heldSale.created_by_name}
                </DotSeparated>
                <div>{fillIn(pick('hold.items'), { n: heldSale.items })}</div>
              </div>
              <MoneyAmount value={heldSale.total} tone="ink" />
            </div>
            {resumeMutation.variables?.id === heldSale.id && <ErrorNote error={resumeMutation.error} />}
            <div className="flex items-center gap-2">
              <Button
                type="button"
                size="md"
                className="flex-1"
                text="hold.resume"
                disabled={resumeMutation.isPending}
                loading={resumeMutation.isPending && resumeMutation.variables.id === heldSale.id}
                onClick={() => resume(heldSale)}
              />
              <IconButton
                icon={<Trash2 size={20} />}
                label="crud.delete"
                onClick={() => setSaleToDelete(heldSale)}
              />
            </div>
          </div>
        ))}
        <WithHelp help="sale.held">
          <Text text="hold.hint" size="sm" tone="muted" />
        </WithHelp>
      </div>
      {saleToDelete && (
        <ConfirmDelete
          open
          warn="held"
          name={heldSaleName(saleToDelete)}
          onConfirm={() => apiRequest('DELETE', `/api/v1/sales/held/${saleToDelete.id}`).then(waitForRefresh)}
          onClose={() => setSaleToDelete(undefined)}
        />
      )}
    </BottomSheet>
  )
}
