import { ShieldAlert } from 'lucide-react'
import { useNavigate } from 'react-router'
import { useSession } from '../../../foundation/connection/session.ts'
import { ChipButton, ChoiceChips, Notice, TextField } from '../../../foundation/kit/index.ts'
import { currentTranslator, type InlineText } from '../../../foundation/text/translator.ts'
import { isFlagged, isPending } from '../bill.ts'
import type { MoneyProps } from './pieces.tsx'

/** Its check was made, and found it suspect. */
const whyAnyway: InlineText = {
  en: 'Selling it anyway? Write why',
  roman: 'Phir bhi bech rahe hain? Wajah likhein',
  ur: 'پھر بھی بیچ رہے ہیں؟ وجہ لکھیں',
}

/** Stands in the way of a phone that may be stolen, or whose seller was not checked yet. */
export function IdCheckPanel({ bill, change }: Omit<MoneyProps, 'figures'>) {
  const navigate = useNavigate()
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')
  const pending = bill.lines.find(isPending)
  const isSkipped = bill.overrideReason !== ''

  if (bill.lines.some(isFlagged)) {
    return (
      <div data-part="check">
        <Notice
          tone="payable"
          icon={<ShieldAlert size={20} />}
          title="counter.flaggedSale"
          help="sale.flagged"
        >
          {isOwner && (
            <TextField
              label={whyAnyway}
              help="sale.override"
              maxLength={500}
              value={bill.overrideReason}
              onChange={(overrideReason) => change({ overrideReason })}
            />
          )}
        </Notice>
      </div>
    )
  }
  if (!pending) return null
  return (
    <div data-part="check">
      <Notice icon={<ShieldAlert size={20} />} title="counter.pendingSale" help="sale.pendingCheck">
        <div className="flex flex-wrap gap-2">
          <ChipButton
            text="counter.checkNow"
            onClick={() => navigate(`/stock/${pending.device.id}/verify`)}
          />
          <ChoiceChips
            options={[{ value: true, text: 'counter.skipAndSell' }]}
            value={isSkipped}
            onChange={() =>
              change({ overrideReason: isSkipped ? '' : currentTranslator()('purchase.skipReason') })
            }
          />
        </div>
      </Notice>
    </div>
  )
}
