import { useEffect, useEffectEvent, useState } from 'react'
import type { Party, PartyKind } from '../../contract/parties.ts'
import { nameSoundsLike, removeRespectWords } from '../../contract/search.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { usePartiesQuery } from '../foundation/connection/reads.ts'
import { ApiError } from '../foundation/connection/requests.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { useDebouncedText } from '../foundation/debouncedText.ts'
import { digitsOnly } from '../foundation/format/index.ts'
import {
  Button,
  CardList,
  CnicField,
  ErrorNote,
  earlyTapMs,
  Form,
  OnOffField,
  PhoneField,
  Text,
  TextField,
} from '../foundation/kit/index.ts'
import { changedFields } from '../foundation/mergeChanges.ts'
import type { TextValue } from '../foundation/text/translator.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { CnicPhotoReader, useIsReadingCnic } from './cnic/CnicPhotoReader.tsx'
import { type CnicReading, cnicNoteLine } from './cnic/parseCnicText.ts'
import { KindChoice } from './KindChoice.tsx'
import { PartyRow } from './PartyRow.tsx'

export interface NewPartyDetails {
  name?: string
  phone?: string
}

interface Props {
  /** The party to edit. Absent: a new party. */
  party?: Party | undefined
  defaultKinds?: PartyKind[]
  /** The details of a new party that are filled in at first, if a message has named them. */
  initialValues?: NewPartyDetails | undefined
  /** Receives the saved party, or an existing one that the user has chosen instead. */
  onDone: (party: Party) => void
}

export function PartyForm({ party, defaultKinds = ['customer'], initialValues, onDone }: Props) {
  const [fields, setFields] = useState(() => ({ ...partyToFields(party, defaultKinds), ...initialValues }))
  const [initialRecord] = useState(() => fieldsToRecord(fields))
  const [showsDetails, setShowsDetails] = useState(hasFurtherDetails(fields))
  const createParty = useShopMutation('POST', () => '/api/v1/parties')
  const changeParty = useShopMutation('PATCH', () => `/api/v1/parties/${party!.id}`)
  const error = createParty.error ?? changeParty.error

  const changeFields = (changes: Partial<Fields>) => {
    setFields((previousFields) => ({ ...previousFields, ...changes }))
    setAwaitingNamesakes(false)
  }
  const fieldProps = (name: 'name' | 'phone' | 'cnic' | 'city' | 'address' | 'notes') => ({
    value: fields[name],
    onChange: (value: string) => changeFields({ [name]: value }),
  })
  // Reading a card takes a while, so keep the name that the user has typed in the meantime.
  const fillInFromCard = (reading: CnicReading) => {
    const noteLine = cnicNoteLine(reading)
    setFields((previousFields) => ({
      ...previousFields,
      name: previousFields.name || reading.name || '',
      cnic: reading.cnic || previousFields.cnic,
      // If a card is read twice, add its details to the notes only once.
      notes: previousFields.notes.includes(noteLine)
        ? previousFields.notes
        : [previousFields.notes, noteLine].filter(Boolean).join(' · '),
    }))
  }

  const isReadingCard = useIsReadingCnic()
  // Don't search while editing, or after this party was saved: the search would find the party itself.
  const namesakes = useNamesakes(party || createParty.isPending || createParty.data ? '' : fields.name)
  const save = () => {
    const record = fieldsToRecord(fields)
    const onSuccess = (savedParty: Party) => onDone(savedParty)
    if (party) changeParty.mutate(changedFields(record, initialRecord), { onSuccess })
    else createParty.mutate({ ...record, name_ur: null, whatsapp: null }, { onSuccess })
  }

  // A person who is saved before his namesakes are shown could get a second khata. So the save waits for them, and if there are
  // some, the user has to save again.
  const [isAwaitingNamesakes, setAwaitingNamesakes] = useState(false)
  const hasNamesakes = namesakes.people.length > 0
  const saveUnlessNamesakes = useEffectEvent(() => {
    setAwaitingNamesakes(false)
    if (!hasNamesakes) save()
  })
  useEffect(() => {
    if (!isAwaitingNamesakes || namesakes.isSearching) return
    // Keep the save button blocked for a moment after the namesakes appear. Otherwise a quick second Enter would save the party
    // before the user has seen them.
    const timer = setTimeout(saveUnlessNamesakes, hasNamesakes ? earlyTapMs : 0)
    return () => clearTimeout(timer)
  }, [isAwaitingNamesakes, namesakes.isSearching, hasNamesakes])

  return (
    <Form onSubmit={() => (namesakes.isSearching ? setAwaitingNamesakes(true) : save())}>
      <TextField
        label="party.name"
        help="common.name"
        required
        minLength={2}
        maxLength={120}
        autoComplete="off"
        {...fieldProps('name')}
      />
      <ExistingParties title="party.sameName" people={namesakes.people} onChoose={onDone} />
      <PhoneField label="party.phoneOpt" {...fieldProps('phone')} />
      <KindChoice value={fields.kinds} onChange={(kinds) => changeFields({ kinds })} />
      <OnOffField
        asCheckbox
        text="party.moreDetails"
        hint="party.moreDetailsHint"
        help="party.moreDetails"
        value={showsDetails}
        onChange={setShowsDetails}
      />
      {showsDetails && (
        <>
          <CnicPhotoReader onRead={fillInFromCard} />
          <CnicField label="party.cnic" {...fieldProps('cnic')} />
          <TextField label="party.city" help="party.city" maxLength={80} {...fieldProps('city')} />
          <TextField label="party.address" help="common.address" maxLength={300} {...fieldProps('address')} />
          <TextField label="common.notes" help="common.notes" maxLength={2000} {...fieldProps('notes')} />
          <OnOffField
            text="party.wholesale"
            hint="party.wholesaleHint"
            help="party.wholesale"
            value={fields.wholesale}
            onChange={(wholesale) => changeFields({ wholesale })}
          />
        </>
      )}
      <ErrorNote error={error} />
      {createParty.error instanceof ApiError && createParty.error.code === 'party_phone_exists' && (
        <PartiesWithPhone phone={createParty.variables?.phone ?? ''} onChoose={onDone} />
      )}
      <Button
        full
        text="common.save"
        loading={
          createParty.isPending ||
          changeParty.isPending ||
          isAwaitingNamesakes ||
          (isReadingCard && !fields.cnic)
        }
        disabled={!fields.kinds.length}
      />
    </Form>
  )
}

const partyToFields = (party: Party | undefined, defaultKinds: PartyKind[]) => ({
  name: party?.name ?? '',
  phone: party?.phone ?? '',
  kinds: party?.kinds ?? defaultKinds,
  cnic: party?.cnic ?? '',
  city: party?.city ?? '',
  address: party?.address ?? '',
  notes: party?.notes ?? '',
  wholesale: party?.wholesale ?? false,
})
type Fields = ReturnType<typeof partyToFields>

const fieldsToRecord = (fields: Fields) => ({
  ...fields,
  phone: fields.phone || null,
  cnic: fields.cnic || null,
  city: fields.city || null,
  address: fields.address || null,
  notes: fields.notes || null,
})

const hasFurtherDetails = ({ cnic, city, address, notes, wholesale }: Fields) =>
  Boolean(cnic || city || address || notes || wholesale)

/** Shows who already has the phone number: probably the person whom the user wants to add. */
function PartiesWithPhone({ phone, onChoose }: { phone: string; onChoose: (party: Party) => void }) {
  const nationalDigits = digitsOnly(phone).slice(-10)
  const isTooShort = nationalDigits.length < 7
  const { data: matches = [] } = useShopQuery(isTooShort ? null : `/api/v1/parties?q=${nationalDigits}`)
  return <ExistingParties title="party.alreadySaved" people={matches.slice(0, 3)} onChoose={onChoose} />
}

/** Searches for parties whose name sounds like the typed one. */
function useNamesakes(typedName: string) {
  const name = typedName.trim()
  const q = useDebouncedText(name)
  const partiesQuery = usePartiesQuery(q.length < 2 ? null : { q })
  const isLoading = partiesQuery.isFetching && (partiesQuery.isPending || partiesQuery.isPlaceholderData)
  return {
    people:
      partiesQuery.data?.filter((party) =>
        [q, removeRespectWords(q)].some((spelling) => nameSoundsLike(party, spelling)),
      ) ?? [],
    // Nobody has to wait for a search that has failed once.
    isSearching: q !== name || (isLoading && !partiesQuery.failureCount),
  }
}

interface ExistingPartiesProps {
  title: TextValue
  people: Party[]
  onChoose: (party: Party) => void
}

function ExistingParties({ title, people, onChoose }: ExistingPartiesProps) {
  const { pick, cls } = useUiLanguage()
  if (!people.length) return null
  return (
    <div className="space-y-2" data-testid="saved-before">
      <Text text={title} bold />
      <div className="max-h-56 overflow-y-auto rounded-card">
        <CardList>
          {people.map((party) => (
            <PartyRow
              key={party.id}
              party={party}
              right={
                <span className={`font-semibold text-emerald-deep ${cls('sm')}`}>
                  {pick('party.useThis')}
                </span>
              }
              onClick={() => onChoose(party)}
            />
          ))}
        </CardList>
      </div>
    </div>
  )
}
