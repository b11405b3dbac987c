import { UserPlus } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import type { Party, PartyKind } from '../../contract/parties.ts'
import { usePartiesQuery } from '../foundation/connection/reads.ts'
import { useDebouncedText } from '../foundation/debouncedText.ts'
import {
  BottomSheet,
  Button,
  CardList,
  ChipButton,
  FieldLabel,
  LoadingRows,
  LoadMoreOnScroll,
  LoadState,
  PartyBalance,
  SearchBox,
  SquareButton,
  Text,
  WithHelp,
} from '../foundation/kit/index.ts'
import { useAnnouncement } from '../foundation/text/screenReader.ts'
import type { TextValue } from '../foundation/text/translator.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../help/terms.ts'
import { type NewPartyDetails, PartyForm } from './PartyForm.tsx'
import { PartyRow } from './PartyRow.tsx'
import { partyFacts } from './partyFacts.tsx'

interface Props {
  value: Party | null | undefined
  onChange: (party: Party | null) => void
  /** The kind of party that is listed first. A new party gets this kind, too. */
  kind?: PartyKind
  label: TextValue
  help?: HelpTerm
  /** Adds a button with this text that chooses nobody. */
  nobodyButton?: { text: TextValue; help: HelpTerm }
  /** The person named in a pasted message. The search starts with his name, and the form for a new party is filled in. */
  suggestedParty?: NewPartyDetails
}

/** Searches for the party of a sale, payment or loan. The user can also add a new party here. */
export function PartyPicker({ value, ...props }: Props) {
  // The search text stays while a party is chosen, so that the user can go back to his search.
  const [search, setSearch] = useState(props.suggestedParty?.name ?? props.suggestedParty?.phone ?? '')
  const [isJustPicked, setJustPicked] = useState(false)
  if (value)
    return <ChosenParty party={value} isJustPicked={isJustPicked} onChange={() => props.onChange(null)} />
  const chooseParty = (party: Party | null) => {
    setJustPicked(true)
    props.onChange(party)
  }
  return <PartySearch {...props} onChange={chooseParty} search={search} onSearch={setSearch} />
}

interface ChosenProps {
  party: Party
  isJustPicked: boolean
  onChange: () => void
}

function ChosenParty({ party, isJustPicked, onChange }: ChosenProps) {
  const { cls } = useUiLanguage()
  const cardRef = useRef<HTMLDivElement>(null)
  // The long list has disappeared, so the chosen party may now be above the visible area. Scroll to it.
  useEffect(() => {
    if (isJustPicked) cardRef.current!.scrollIntoView?.({ block: 'nearest' })
  }, [isJustPicked])
  return (
    <div ref={cardRef} className="card scroll-mt-8 px-4 py-2.5">
      <div className="flex items-center justify-between gap-3">
        {/* Never shorten the name: many names begin with Muhammad. */}
        <bdi className={`min-w-0 font-semibold ${cls('lg')}`}>{party.name}</bdi>
        <ChipButton text="counter.change" onClick={onChange} />
      </div>
      <div className="flex justify-between gap-3">
        <span className="min-w-0 text-sm text-muted">{partyFacts(party)}</span>
        <PartyBalance value={party.balance} />
      </div>
    </div>
  )
}

/** The number of parties shown at first. The list shows more when the user scrolls. */
const rowsPerPage = 8

const NothingFound = () => {
  useAnnouncement('common.nothingFound')
  return <Text text="common.nothingFound" tone="muted" />
}

interface SearchProps extends Omit<Props, 'value'> {
  search: string
  onSearch: (text: string) => void
}

function PartySearch({
  search,
  onSearch,
  onChange,
  kind,
  label,
  help,
  nobodyButton,
  suggestedParty,
}: SearchProps) {
  const [isAdding, setAdding] = useState(false)
  const labelId = useId()
  const q = useDebouncedText(search)
  // A search also finds parties of other kinds, and lists them after those of `kind`: a dealer can also be a customer. Only a
  // search for labs finds nobody else.
  const kindParamName = q && kind !== 'technician' ? 'first' : 'kind'
  const partiesQuery = usePartiesQuery({ q, ...(kind && { [kindParamName]: kind }) })
  const { data: parties, error, refetch } = partiesQuery
  const [rowCountForSearch, setRowCountForSearch] = useState({ q, rows: rowsPerPage })
  const visibleCount = rowCountForSearch.q === q ? rowCountForSearch.rows : rowsPerPage
  return (
    <div className="space-y-3">
      <div>
        <FieldLabel id={labelId} label={label} help={help ?? 'picker.party'} />
        <div className="flex items-center gap-2">
          <div data-beside className="min-w-0 flex-1">
            <SearchBox
              value={search}
              onChange={onSearch}
              placeholder="party.searchPlaceholder"
              labelId={labelId}
            />
          </div>
          <SquareButton icon={<UserPlus size={20} />} text="party.new" onClick={() => setAdding(true)} />
        </div>
      </div>
      {nobodyButton && (
        <WithHelp help={nobodyButton.help}>
          <Button
            type="button"
            variant="secondary"
            size="md"
            full
            text={nobodyButton.text}
            onClick={() => onChange(null)}
          />
        </WithHelp>
      )}
      {/* Reserve the height of the list while it loads, so that the sheet doesn't grow under the user's finger. */}
      {!parties && (error ? <LoadState error={error} retry={refetch} /> : <LoadingRows rows={8} />)}
      {parties?.length === 0 && q && <NothingFound />}
      {Boolean(parties?.length) && (
        <div key={q} className="max-h-[min(33rem,60dvh)] overflow-y-auto rounded-card">
          <CardList>
            {parties!.slice(0, visibleCount).map((party) => (
              <PartyRow key={party.id} party={party} onClick={() => onChange(party)} />
            ))}
          </CardList>
          {parties!.length > visibleCount && (
            <LoadMoreOnScroll
              nextPage={{
                load: () => setRowCountForSearch({ q, rows: visibleCount + 3 * rowsPerPage }),
                isBusy: false,
                error: null,
              }}
            />
          )}
        </div>
      )}
      <BottomSheet open={isAdding} onClose={() => setAdding(false)} title="party.new">
        <PartyForm
          defaultKinds={[kind ?? 'customer']}
          initialValues={suggestedParty}
          onDone={(party) => {
            setAdding(false)
            onChange(party)
          }}
        />
      </BottomSheet>
    </div>
  )
}
