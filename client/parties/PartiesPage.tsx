import { UserPlus } from 'lucide-react'
import { memo, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { Party, PartyFilter } from '../../contract/parties.ts'
import { usePartiesQuery } from '../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../foundation/connection/session.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { RowActions } from '../foundation/corrections/index.ts'
import { useDebouncedText } from '../foundation/debouncedText.ts'
import { useHistoryState } from '../foundation/historyState.ts'
import {
  BottomSheet,
  Column,
  Columns,
  PageHeader,
  SearchBox,
  SegmentedChoice,
  SquareButton,
  VirtualRows,
  WithHelp,
} from '../foundation/kit/index.ts'
import type { TextKey } from '../texts/index.ts'
import { PartyForm } from './PartyForm.tsx'
import { PartyRow } from './PartyRow.tsx'

const partyFilters = {
  all: { text: 'common.all', query: {} },
  customer: { text: 'party.customer', query: { kind: 'customer' } },
  supplier: { text: 'party.supplier', query: { kind: 'supplier' } },
  shop: { text: 'party.shop', query: { kind: 'shop' } },
  balance: { text: 'party.withBalance', query: { with_balance: true } },
} satisfies Record<string, { text: TextKey; query: PartyFilter }>
type Filter = keyof typeof partyFilters

const parseFilter = (kind: string | null): Filter =>
  kind === 'customer' || kind === 'supplier' || kind === 'shop' ? kind : 'all'

export function PartiesPage() {
  const [params] = useSearchParams()
  const navigate = useNavigate()
  const [filter, setFilter] = useHistoryState('kind', () => parseFilter(params.get('kind')))
  const [search, setSearch] = useHistoryState('q', '')
  const [isAdding, setAdding] = useState(false)
  const q = useDebouncedText(search)
  const partiesQuery = usePartiesQuery({ ...partyFilters[filter].query, q })
  const mayDelete = useIsOwnerOrManager()
  const { mutateAsync: deleteParty } = useShopMutation('DELETE', (id: string) => `/api/v1/parties/${id}`, {
    body: () => undefined,
  })
  return (
    <>
      <PageHeader
        title="party.title"
        back={false}
        help="khata"
        right={
          <SquareButton
            icon={<UserPlus size={22} />}
            text="party.new"
            tone="bg-emerald text-white"
            onClick={() => setAdding(true)}
          />
        }
      />
      <Columns split="narrow-wide">
        <Column isSticky>
          <SearchBox
            value={search}
            onChange={setSearch}
            placeholder="party.searchPlaceholder"
            help="common.search"
          />
          <WithHelp help={`party.filter.${filter}`}>
            <SegmentedChoice
              options={Object.entries(partyFilters).map(([value, { text }]) => ({
                value: value as Filter,
                text,
              }))}
              value={filter}
              onChange={setFilter}
            />
          </WithHelp>
        </Column>
        <Column>
          <VirtualRows
            rows={partiesQuery.data}
            error={partiesQuery.error}
            retry={partiesQuery.refetch}
            empty={search || filter !== 'all' ? 'common.nothingFound' : 'party.noParties'}
            keyOf={({ id }) => id}
          >
            {(party) => <PartyRowWithActions party={party} onDelete={mayDelete ? deleteParty : undefined} />}
          </VirtualRows>
        </Column>
      </Columns>
      <BottomSheet open={isAdding} onClose={() => setAdding(false)} title="party.new">
        <PartyForm onDone={({ id }) => navigate(`/parties/${id}`)} />
      </BottomSheet>
    </>
  )
}

interface RowProps {
  party: Party
  onDelete: ((id: string) => Promise<unknown>) | undefined
}

// Memoized, so that scrolling through thousands of parties renders each row only once.
const PartyRowWithActions = memo(({ party, onDelete }: RowProps) => {
  const navigate = useNavigate()
  const { id, name } = party
  return (
    <PartyRow
      party={party}
      onClick={() => navigate(`/parties/${id}`)}
      actions={
        <RowActions
          editTo={`/parties/${id}?edit=1`}
          warn="party"
          name={name}
          canDelete={onDelete !== undefined}
          onDelete={async () => onDelete?.(id)}
        />
      }
    />
  )
})
