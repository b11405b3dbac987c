import { UserPlus } from 'lucide-react'
import { useState } from 'react'
import type { Party, PartyKind } from '../../contract/parties.ts'
import { usePartiesQuery } from '../foundation/connection/reads.ts'
import {
  BottomSheet,
  Button,
  CardList,
  ChipButton,
  FieldLabel,
  ListRow,
  LoadingRows,
  LoadState,
  PartyBalance,
  SearchBox,
  SquareButton,
} from '../foundation/kit/index.ts'
import { useSettledText } from '../foundation/settledText.ts'
import type { TextValue } from '../foundation/text/translator.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../help/terms.ts'
import { PartyForm } from './PartyForm.tsx'

interface Props {
  value: Party | null | undefined
  onChange: (party: Party | null) => void
  /** Lists only these, and makes a new person one of them. */
  kind?: PartyKind
  label: TextValue
  /** A help term, where the screen has more to say than how to search. */
  help?: HelpTerm
  /** Offers to choose nobody, in these words. */
  none?: TextValue
}

/** Chooses the person that a sale, a payment or a loan is with, or writes a new one down on the spot. */
export function PartyPicker({ value, ...props }: Props) {
  // Kept here: whoever changes his mind finds his search again.
  const [search, setSearch] = useState('')
  if (value) return <ChosenParty party={value} onChange={() => props.onChange(null)} />
  return <PartySearch {...props} search={search} onSearch={setSearch} />
}

function ChosenParty({ party, onChange }: { party: Party; onChange: () => void }) {
  const { cls } = useUiLanguage()
  return (
    <div className="card px-4 py-2.5">
      <div className="flex items-center justify-between gap-3">
        {/* Never cut: half of a khata begins with Muhammad. */}
        <bdi className={`min-w-0 font-semibold ${cls('lg')}`}>{party.name}</bdi>
        <ChipButton text="counter.change" onClick={onChange} />
      </div>
      <div className="flex justify-between gap-3">
        <span className="number text-sm text-muted">{party.phone}</span>
        <PartyBalance value={party.balance} />
      </div>
    </div>
  )
}

interface SearchProps extends Omit<Props, 'value'> {
  search: string
  onSearch: (text: string) => void
}

function PartySearch({ search, onSearch, onChange, kind, label, help, none }: SearchProps) {
  const [adding, setAdding] = useState(false)
  const q = useSettledText(search)
  const { data: parties, error, refetch } = usePartiesQuery({ q, ...(kind && { kind }) })
  return (
    <div className="space-y-3">
      <div>
        <FieldLabel label={label} help={help ?? 'picker.party'} />
        <div className="flex items-center gap-2">
          <div data-beside className="min-w-0 flex-1">
            <SearchBox value={search} onChange={onSearch} placeholder="party.searchPlaceholder" />
          </div>
          <SquareButton icon={<UserPlus size={20} />} text="party.new" onClick={() => setAdding(true)} />
        </div>
      </div>
      {none && (
        <Button type="button" variant="secondary" size="md" full text={none} onClick={() => onChange(null)} />
      )}
      {/* As tall as the people who are coming: the sheet must not grow under the thumb. */}
      {!parties && (error ? <LoadState error={error} retry={refetch} /> : <LoadingRows rows={8} />)}
      {Boolean(parties?.length) && (
        <CardList>
          {parties!.slice(0, 8).map((party) => (
            <ListRow
              key={party.id}
              whole
              title={party.name}
              sub={<span className="number">{party.phone}</span>}
              right={<PartyBalance value={party.balance} />}
              onClick={() => onChange(party)}
            />
          ))}
        </CardList>
      )}
      <BottomSheet open={adding} onClose={() => setAdding(false)} title="party.new">
        <PartyForm
          defaultKinds={[kind ?? 'customer']}
          onDone={(party) => {
            setAdding(false)
            onChange(party)
          }}
        />
      </BottomSheet>
    </div>
  )
}
