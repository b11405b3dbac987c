import { useMutation } from '@tanstack/react-query'
import { CirclePause, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { HeldSale } from '../../../../contract/trade/held-sales.ts'
import { refreshShop, useShopQuery, waitForRefresh } from '../../../foundation/connection/queries.ts'
import { apiRequest } from '../../../foundation/connection/requests.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../../foundation/corrections/index.ts'
import { formatDateTime } from '../../../foundation/format/index.ts'
import {
  BottomSheet,
  Button,
  EmptyNote,
  ErrorNote,
  Facts,
  IconButton,
  LoadState,
  MoneyAmount,
  Text,
  tints,
  WithHelp,
} from '../../../foundation/kit/index.ts'
import { fill } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { type Bill, hasLines } from '../bill.ts'
import { heldSaleOf, type Resumed, resumeHeldSale } from './resume.ts'

// Always load the list again, because another device may have just held or resumed a sale.
const useHeldSalesQuery = () => useShopQuery('/api/v1/sales/held', { staleTime: 0 })

export function HeldSalesButton({ onClick, disabled }: { onClick: () => void; disabled: boolean }) {
  const count = useHeldSalesQuery().data?.length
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
  bill: Bill
  total: number
  onResume: (resumed: Resumed, hasHeld: boolean) => void
  onClose: () => void
}

export function HeldSalesSheet({ bill, total, onResume, onClose }: Props) {
  const { pick, cls } = useUiLanguage()
  const { data: carts, error, refetch } = useHeldSalesQuery()
  const [deleting, setDeleting] = useState<HeldSale>()
  const nameOf = ({ label }: HeldSale) => label ?? pick('hold.noName')

  const remove = ({ id }: HeldSale, skipRefresh = false) =>
    apiRequest('DELETE', `/api/v1/sales/held/${id}`, undefined, { skipRefresh })
  const hold = useShopMutation('POST', () => '/api/v1/sales/held')
  const resuming = useMutation({
    async mutationFn(held: HeldSale) {
      const resumed = await resumeHeldSale(held)
      if (hasLines(bill)) await hold.mutateAsync(heldSaleOf(bill, total))
      return resumed
    },
  })
  const resume = (held: HeldSale) =>
    resuming.mutate(held, {
      // Delete the held sale only after it was opened. If that fails, the user can delete it by hand.
      onSuccess(resumed) {
        onResume(resumed, hasLines(bill))
        remove(held, true).then(
          () => refreshShop(),
          () => {},
        )
      },
    })

  return (
    // Don't close the sheet while a held sale is being opened: the bill on the screen would stay there, although it may already
    // be held.
    <BottomSheet open onClose={() => resuming.isPending || onClose()} title="hold.list">
      <div className="space-y-3">
        {!carts && <LoadState error={error} retry={refetch} />}
        {carts?.length === 0 && <EmptyNote text="hold.none" />}
        {carts?.map((held) => (
          <div key={held.id} className="card space-y-3 p-4">
            <div className="flex items-start justify-between gap-3">
              <div className={`min-w-0 text-muted ${cls('sm')}`}>
                <div className={`font-bold break-words text-ink ${cls('lg')}`}>
                  <bdi>{nameOf(held)}</bdi>
                </div>
                <Facts>
                  <span className="number">{formatDateTime(held.created_at)}</span>
                  {held.created_by_name}
                </Facts>
                <div>{fill(pick('hold.items'), { n: held.items })}</div>
              </div>
              <MoneyAmount value={held.total} tone="ink" />
            </div>
            {resuming.variables?.id === held.id && <ErrorNote error={resuming.error} />}
            <div className="flex items-center gap-2">
              <Button
                type="button"
                size="md"
                className="flex-1"
                text="hold.resume"
                disabled={resuming.isPending}
                loading={resuming.isPending && resuming.variables.id === held.id}
                onClick={() => resume(held)}
              />
              <IconButton icon={<Trash2 size={20} />} label="crud.delete" onClick={() => setDeleting(held)} />
            </div>
          </div>
        ))}
        <WithHelp help="sale.held">
          <Text text="hold.hint" size="sm" tone="muted" />
        </WithHelp>
      </div>
      {deleting && (
        <ConfirmDelete
          open
          warn="held"
          name={nameOf(deleting)}
          onConfirm={() => remove(deleting).then(waitForRefresh)}
          onClose={() => setDeleting(undefined)}
        />
      )}
    </BottomSheet>
  )
}
