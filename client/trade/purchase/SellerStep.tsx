import { CircleCheck, Truck, UserRound } from 'lucide-react'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { BottomBar, Button, ChoiceCards } from '../../foundation/kit/index.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import type { DraftProps, PurchaseDraft } from './draft.ts'

const partyKindByPurchaseKind = { supplier: 'supplier', shop: 'shop', walk_in: 'customer' } as const

export const sellerLabel = ({ kind }: PurchaseDraft) =>
  kind === 'supplier' ? 'purchase.selectDealer' : 'purchase.selectSeller'

/** The first step: the user chooses the kind of purchase, and then the seller. `chosen`: he has chosen the kind. */
export function SellerStep({ draft, changeDraft, onNext }: DraftProps & { onNext: () => void }) {
  return (
    <>
      <PurchaseSourceCards draft={draft} changeDraft={changeDraft} />
      {draft.chosen && (
        <>
          <PartyPicker
            key={draft.kind}
            kind={partyKindByPurchaseKind[draft.kind]}
            label={sellerLabel(draft)}
            help={draft.kind === 'supplier' ? 'purchase.dealer' : 'purchase.seller'}
            value={draft.party}
            onChange={(party) => changeDraft({ party })}
          />
          <BottomBar>
            <Button
              full
              text="common.next"
              missingField={draft.party ? undefined : sellerLabel(draft)}
              onClick={onNext}
            />
          </BottomBar>
        </>
      )}
    </>
  )
}

function PurchaseSourceCards({ draft, changeDraft }: DraftProps) {
  const { devices: sellsUnits } = useTradeLines()
  const chosenKind = draft.chosen ? draft.kind : undefined
  const dealerCard = {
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
      options={(sellsUnits ? [dealerCard, customerCard] : [dealerCard]).map((card) =>
        card.value === chosenKind ? { ...card, icon: <CircleCheck size={26} className="shrink-0" /> } : card,
      )}
      value={chosenKind}
      onChange={(kind) => changeDraft({ kind, chosen: true, ...(kind !== draft.kind && { party: null }) })}
    />
  )
}

const customerCard = {
  value: 'walk_in',
  icon: <UserRound size={26} className="shrink-0" />,
  text: 'purchase.fromCustomer',
  hint: 'purchase.fromCustomerHint',
  help: 'purchase.fromCustomer',
} as const
