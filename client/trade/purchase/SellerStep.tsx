import { CircleCheck, Truck, UserRound } from 'lucide-react'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { BottomBar, Button, ChoiceCards } from '../../foundation/kit/index.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import type { DraftProps, PurchaseDraft } from './draft.ts'

const partyKinds = { supplier: 'supplier', shop: 'shop', walk_in: 'customer' } as const

export const sellerLabel = ({ kind }: PurchaseDraft) =>
  kind === 'supplier' ? 'purchase.selectDealer' : 'purchase.selectSeller'

/** The first step: the kind of purchase, and the seller. */
export function SellerStep({ draft, set, onNext }: DraftProps & { onNext: () => void }) {
  return (
    <>
      <PurchaseSourceCards draft={draft} set={set} />
      {draft.chosen && (
        <>
          <PartyPicker
            key={draft.kind}
            kind={partyKinds[draft.kind]}
            label={sellerLabel(draft)}
            help={draft.kind === 'supplier' ? 'purchase.dealer' : 'purchase.seller'}
            value={draft.party}
            onChange={(party) => set({ party })}
          />
          <BottomBar>
            <Button
              full
              text="common.next"
              missing={draft.party ? undefined : sellerLabel(draft)}
              onClick={onNext}
            />
          </BottomBar>
        </>
      )}
    </>
  )
}

function PurchaseSourceCards({ draft, set }: DraftProps) {
  const { devices } = useTradeLines()
  const chosen = draft.chosen ? draft.kind : undefined
  const dealer = {
    value: 'supplier',
    icon: <Truck size={26} className="shrink-0" />,
    text: 'purchase.fromDealer',
    hint: 'purchase.fromDealerHint',
    help: 'purchase.fromDealer',
  } as const
  return (
    <ChoiceCards<PurchaseDraft['kind']>
      label="purchase.chooseTitle"
      help="purchase.source"
      options={(devices ? [dealer, customer] : [dealer]).map((card) =>
        card.value === chosen ? { ...card, icon: <CircleCheck size={26} className="shrink-0" /> } : card,
      )}
      value={chosen}
      onChange={(kind) => set({ kind, chosen: true, ...(kind !== draft.kind && { party: null }) })}
    />
  )
}

const customer = {
  value: 'walk_in',
  icon: <UserRound size={26} className="shrink-0" />,
  text: 'purchase.fromCustomer',
  hint: 'purchase.fromCustomerHint',
  help: 'purchase.fromCustomer',
} as const
