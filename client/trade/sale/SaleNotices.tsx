import { Pencil } from 'lucide-react'
import { useEffect } from 'react'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { type OutboxItem, useOutbox } from '../../foundation/connection/outbox.ts'
import { DeleteBlockers } from '../../foundation/corrections/index.ts'
import { Alert, blockTapsBriefly, Notice, Text, TextField } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { type ChangeSaleDraft, hasLines, type SaleDraft } from './draft.ts'

/** What the screen tells about the last bill: it was saved, waits in the outbox, was put aside, or was resumed. */
export interface LastBill {
  /** Shown in place of the bill, until the user starts the next one. */
  receipt?: { sale: SavedSale; changeToGive: number }
  isQueued?: boolean
  isHeld?: boolean
  /** The number of phones on a resumed bill that aren't in stock now. */
  unavailableCount?: number
}

interface Props {
  draft: SaleDraft
  changeDraft: ChangeSaleDraft
  /** The sale on the screen, if it is also in the outbox. With an `error`, it was refused and is being corrected. */
  waitingSale: OutboxItem | undefined
  lastBill: LastBill
}

/**
 * Shows which saved bill or refused sale is being edited, with a field for the reason. Also tells what happened to the last bill:
 * for example, that it waits in the outbox.
 */
export function SaleNotices({ draft, changeDraft, waitingSale, lastBill }: Props) {
  const { replaces: editedSale, reason } = draft
  const { isQueued, isHeld, unavailableCount } = lastBill
  // The message about a queued sale is wrong as soon as the server has saved or refused the sale.
  const isSaleWaiting = useOutbox(({ queue }) =>
    queue.some(({ kind, error }) => kind === 'sale' && error === null),
  )
  return (
    <>
      {editedSale && (
        <>
          <div data-part="edit">
            <Notice icon={<Pencil size={20} />} title={withValues('sedit.editing', { no: editedSale.no })}>
              <TextField
                label="common.reason"
                maxLength={300}
                value={reason}
                onChange={(reason) => changeDraft({ reason })}
              />
            </Notice>
          </div>
          {/* Show the blockers before the user starts to edit. */}
          <DeleteBlockers isForEdit kind="sale" id={editedSale.id} />
        </>
      )}
      {/* Hide this message as soon as the next bill has goods. Otherwise the next bill would seem to be saved. */}
      {isQueued && isSaleWaiting && !hasLines(draft) && <QueuedSaleNote />}
      {waitingSale?.error && (
        <Notice icon={<Pencil size={20} />} title={{ en: waitingSale.label }}>
          <Text text="offline.corrected" size="sm" />
        </Notice>
      )}
      {isHeld && <Alert kind="success" text="hold.done" />}
      {unavailableCount ? (
        <Alert kind="info" text={withValues('hold.sold', { n: unavailableCount })} />
      ) : null}
    </>
  )
}

function QueuedSaleNote() {
  // When the note disappears, the phones below it move up. Ignore a tap that was meant for another one.
  useEffect(() => () => blockTapsBriefly(), [])
  return <Alert kind="success" text="sale.billComesLater" />
}
