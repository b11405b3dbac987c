import { useMutation } from '@tanstack/react-query'
import { Check, IdCard, Printer, ShieldAlert, Tag } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Purchase, PurchaseLine } from '../../../contract/trade/purchases.ts'
import { refreshShopData, useShopQuery } from '../../foundation/connection/queries.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  BottomBar,
  Button,
  ChipButton,
  DonePanel,
  ErrorNote,
  Notice,
  Text,
} from '../../foundation/kit/index.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'
import { usePrintDeclaration } from '../../stock/id-check/declaration.ts'
import { StickerDialog } from '../../stock/stickers/StickerDialog.tsx'
import type { DraftProps } from './draft.ts'

/** The saved purchase, with what should be done while its seller is still in the shop. */
export function DoneStep({ purchase: savedPurchase, ...draftProps }: DraftProps & { purchase: Purchase }) {
  // Load the purchase again, because an ID check may have been completed since.
  const purchase = useShopQuery(`/api/v1/purchases/${savedPurchase.id}`).data ?? savedPurchase
  const navigate = useNavigate()
  const [stickerKind, setStickerKind] = useState<'devices' | 'items'>()
  // Leave out goods that were returned to the seller. An edited bill can still contain them.
  const lines = purchase.lines.filter((line) => !line.returned_at)
  const units = lines.filter((line) => line.device_id)
  const stickerIds = {
    devices: units.map((line) => line.device_id!),
    items: [...new Set(lines.flatMap((line) => line.accessory_id ?? []))],
  }
  const buttonProps = { full: true, variant: 'secondary', size: 'md' } as const
  return (
    <DonePanel
      title="purchase.created"
      figure={formatMoney(purchase.total)}
      note={<span className="number">{purchase.no}</span>}
    >
      {purchase.kind !== 'supplier' && units.length > 0 && (
        <Notice title="purchase.verifyTitle" help="idcheck" icon={<ShieldAlert size={20} />}>
          <Text text="purchase.verifyHint" size="sm" tone="inherit" />
        </Notice>
      )}
      {units.map((line) => (
        <div key={line.id} data-testid="bought-unit" className="card space-y-3 p-4">
          <div>
            <bdi className="font-semibold">{line.device_label}</bdi>
            <p className="text-sm text-muted">
              <span className="number">{line.imei1}</span>
            </p>
          </div>
          {line.verification_status !== 'not_required' && <IdCheckActions line={line} {...draftProps} />}
        </div>
      ))}
      <BottomBar>
        {units.length > 0 && (
          <Button
            {...buttonProps}
            icon={<Tag size={20} />}
            text="label.forThese"
            onClick={() => setStickerKind('devices')}
          />
        )}
        {stickerIds.items.length > 0 && (
          <Button
            {...buttonProps}
            icon={<Tag size={20} />}
            text="purchase.itemLabels"
            onClick={() => setStickerKind('items')}
          />
        )}
        <Button {...buttonProps} text="nav.stock" onClick={() => navigate('/stock')} />
      </BottomBar>
      {stickerKind && (
        <StickerDialog
          open
          kind={stickerKind}
          ids={stickerIds[stickerKind]}
          onClose={() => setStickerKind(undefined)}
        />
      )}
    </DonePanel>
  )
}

function IdCheckActions({ line, draft, changeDraft }: DraftProps & { line: PurchaseLine }) {
  const id = line.device_id!
  const navigate = useNavigate()
  const skipChecksMutation = useSkipChecks(changeDraft)
  const declaration = usePrintDeclaration(id)
  if (draft.skipped[id]) return <Notice tone="ok" icon={<Check size={18} />} title="purchase.skipped" />
  // After an edit of the bill, a unit may have passed its ID check already.
  if (line.verification_status === 'clear')
    return <Notice tone="ok" icon={<Check size={18} />} title="stock.verification.clear" />
  const isFlagged = line.verification_status === 'flagged'
  return (
    <>
      {isFlagged && (
        <Notice tone="payable" icon={<ShieldAlert size={18} />} title="stock.verification.flagged" />
      )}
      <Button
        full
        size="md"
        icon={<IdCard size={20} />}
        text="purchase.verifyNow"
        onClick={() => navigate(`/stock/${id}/verify`)}
      />
      <div className="grid grid-cols-[1fr_auto] gap-2">
        <ChipButton
          text="purchase.skipKnown"
          disabled={skipChecksMutation.isPending || isFlagged}
          onClick={() => skipChecksMutation.mutate([line])}
        />
        <ChipButton icon={<Printer size={18} />} text="common.print" onClick={declaration.print} />
      </div>
      <ErrorNote error={skipChecksMutation.error ?? declaration.error} />
    </>
  )
}

/** Skips the ID checks for the units of a known seller, one by one, and stops at the first error. */
export function useSkipChecks(changeDraft: DraftProps['changeDraft']) {
  return useMutation({
    async mutationFn(lines: PurchaseLine[]) {
      const reason = currentTranslator()('purchase.skipReason')
      for (const [index, { device_id }] of lines.entries()) {
        const skipRefresh = index < lines.length - 1
        await apiPost(
          `/api/v1/devices/${device_id}/verification/override`,
          { reason },
          { skipScreenRefresh: skipRefresh },
        )
        changeDraft(({ skipped }) => ({ skipped: { ...skipped, [device_id!]: true } }))
      }
    },
    onError: () => void refreshShopData(),
  })
}
