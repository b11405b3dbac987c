import { HandCoins, Pencil, Trash2, Wallet } from 'lucide-react'
import { useState } from 'react'
import { useNavigate, useParams, useSearchParams } from 'react-router'
import type { Direction } from '../../contract/money/payments.ts'
import type { Party } from '../../contract/parties.ts'
import { useIsMounted } from '../foundation/connection/entries.ts'
import { useShopQuery, waitForRefresh } from '../foundation/connection/queries.ts'
import { usePartyQuery } from '../foundation/connection/reads.ts'
import { apiRequest } from '../foundation/connection/requests.ts'
import { useIsOwnerOrManager } from '../foundation/connection/session.ts'
import { ConfirmDelete } from '../foundation/corrections/index.ts'
import {
  BottomSheet,
  Column,
  Columns,
  KeyValueRow,
  LoadStatePage,
  PageHeader,
  SquareButton,
} from '../foundation/kit/index.ts'
import { nameOf } from '../foundation/text/translator.ts'
import { ActionTile } from './ActionTile.tsx'
import { PartyJourneySection } from './journey/PartyJourneySection.tsx'
import { BalanceCard } from './khata/BalanceCard.tsx'
import { KhataHistory } from './khata/KhataHistory.tsx'
import { PartyLedgerExport } from './khata/PartyLedgerExport.tsx'
import { LendingSection, usePartyLendingQuery } from './lending/LendingSection.tsx'
import { OpeningBalancesSection, useOldBalancesQuery } from './old-balances/OpeningBalancesSection.tsx'
import { PartyForm } from './PartyForm.tsx'
import { PaymentForm } from './payments/PaymentForm.tsx'
import { PartyPhonesSection } from './phones/PartyPhonesSection.tsx'
import { usePartyUnitsQuery } from './phones/phones.ts'

/** The page of one party: his balance, payments both ways, and everything that the shop knows about him. */
export function PartyDetailPage() {
  const { id } = useParams()
  const { data: party, isPlaceholderData, error, refetch } = usePartyQuery(id)
  const lendingQuery = usePartyLendingQuery(id)
  // Load the data of all sections here, so that the requests run at the same time.
  const statementQuery = useShopQuery(`/api/v1/ledger/parties/${id}/statement`)
  useOldBalancesQuery(id)
  const unitsQuery = usePartyUnitsQuery(id)
  if (!party) return <LoadStatePage title="party.title" error={error} retry={refetch} />
  // Hide the sections below len-den until its data has arrived. Otherwise they would move under the user's finger.
  const sectionsClass = lendingQuery.isLoading ? 'invisible' : ''
  // Hide the payment buttons until everything above them has loaded. Otherwise they would move under the user's finger.
  const buttonsClass = statementQuery.isLoading || unitsQuery.isLoading ? 'invisible' : ''
  return (
    <div key={party.id}>
      <PartyHeader party={party} isCurrent={!isPlaceholderData} />
      <Columns>
        <Column>
          <BalanceCard party={party} />
          <div className={buttonsClass}>
            <PaymentTiles party={party} />
          </div>
          <ContactDetails party={party} />
          <div className={`space-y-4 ${sectionsClass}`}>
            <LendingSection party={party} />
            <OpeningBalancesSection party={party} />
            <PartyJourneySection party={party} />
            <PartyPhonesSection party={party} />
          </div>
        </Column>
        {/* On a desk, the khata has a column of its own. */}
        <div className={sectionsClass}>
          <Column>
            <PartyLedgerExport party={party} />
            <KhataHistory party={party} />
          </Column>
        </div>
      </Columns>
    </div>
  )
}

/** `isCurrent` is false while the party comes from the cache. Outdated details must not be edited. */
function PartyHeader({ party, isCurrent }: { party: Party; isCurrent: boolean }) {
  const [params] = useSearchParams()
  const navigate = useNavigate()
  const mayDelete = useIsOwnerOrManager()
  const [sheet, setSheet] = useState(params.get('edit') === '1' ? 'edit' : undefined)
  const close = () => setSheet(undefined)

  const isMounted = useIsMounted()
  const deleteParty = async () => {
    await apiRequest('DELETE', `/api/v1/parties/${party.id}`)
    if (isMounted.current) navigate('/parties', { replace: true })
    await waitForRefresh()
  }
  return (
    <>
      <PageHeader
        title={nameOf(party)}
        help="party.detail"
        right={
          <>
            {mayDelete && (
              <SquareButton
                icon={<Trash2 size={20} />}
                text="crud.delete"
                tone="text-payable"
                onClick={() => setSheet('delete')}
              />
            )}
            <SquareButton icon={<Pencil size={20} />} text="common.edit" onClick={() => setSheet('edit')} />
          </>
        }
      />
      <BottomSheet open={sheet === 'edit' && isCurrent} onClose={close} title="party.edit">
        <PartyForm party={party} onDone={close} />
      </BottomSheet>
      <ConfirmDelete
        open={sheet === 'delete'}
        onClose={close}
        name={party.name}
        warn="party"
        onConfirm={deleteParty}
      />
    </>
  )
}

/** The buttons for payments from and to the party. */
function PaymentTiles({ party }: { party: Party }) {
  const [direction, setDirection] = useState<Direction>()
  const close = () => setDirection(undefined)
  return (
    <div className="grid gap-2.5 wide:grid-cols-2">
      <ActionTile
        tone="get"
        icon={<Wallet size={24} />}
        title="counter.gotMoney"
        explanation="say.got"
        help="party.gotMoney"
        onClick={() => setDirection('in')}
      />
      <ActionTile
        tone="give"
        icon={<HandCoins size={24} />}
        title="counter.gaveMoney"
        explanation="say.gave"
        help="party.gaveMoney"
        onClick={() => setDirection('out')}
      />
      <BottomSheet
        open={direction !== undefined}
        onClose={close}
        title={direction === 'in' ? 'counter.gotMoney' : 'counter.gaveMoney'}
      >
        {direction && <PaymentForm party={party} direction={direction} onDone={close} />}
      </BottomSheet>
    </div>
  )
}

function ContactDetails({ party: { phone, whatsapp, cnic, city, address } }: { party: Party }) {
  return (
    <section className="card divide-y divide-line px-4 py-1">
      <KeyValueRow k="party.phone" help="common.phone" v={<span className="number">{phone ?? '—'}</span>} />
      {whatsapp && (
        <KeyValueRow
          k="party.whatsapp"
          help="party.whatsapp"
          v={<span className="number">{whatsapp}</span>}
        />
      )}
      {cnic && <KeyValueRow k="party.cnic" help="common.cnic" v={<span className="number">{cnic}</span>} />}
      {city && <KeyValueRow k="party.city" help="party.city" v={city} />}
      {address && <KeyValueRow k="party.address" help="common.address" v={address} />}
    </section>
  )
}
