import { useState } from 'react'
import type { Party, PartyKind } from '../../contract/parties.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useCreateParty, useUpdateParty } from '../foundation/connection/reads.ts'
import { ApiError } from '../foundation/connection/requests.ts'
import { digitsOnly } from '../foundation/format/index.ts'
import {
  Button,
  CardList,
  CnicField,
  ErrorNote,
  Form,
  ListRow,
  OnOff,
  PhoneField,
  Text,
  TextField,
} from '../foundation/kit/index.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { CnicPhotoReader, useIsReadingCnic } from './cnic/CnicPhotoReader.tsx'
import { type CnicReading, cnicNoteLine } from './cnic/parseCnicText.ts'
import { KindChoice } from './KindChoice.tsx'

interface Props {
  /** The person to edit; none: a new one. */
  party?: Party | undefined
  defaultKinds?: PartyKind[]
  /** Gets the saved person, or the one who has the same number already and was chosen instead. */
  onDone: (party: Party) => void
}

export function PartyForm({ party, defaultKinds = ['customer'], onDone }: Props) {
  const [fields, setFields] = useState(() => fieldsOf(party, defaultKinds))
  const [detailed, setDetailed] = useState(hasDetails(fields))
  const add = useCreateParty()
  const edit = useUpdateParty()
  const error = add.error ?? edit.error

  const set = (changes: Partial<Fields>) => setFields((current) => ({ ...current, ...changes }))
  const field = (name: 'name' | 'phone' | 'cnic' | 'city' | 'address' | 'notes') => ({
    value: fields[name],
    onChange: (value: string) => set({ [name]: value }),
  })
  // Reading takes a while: whatever was typed meanwhile stays.
  const takeReading = (reading: CnicReading) => {
    const line = cnicNoteLine(reading)
    setFields((current) => ({
      ...current,
      name: current.name || reading.name || '',
      cnic: reading.cnic || current.cnic,
      // A card that is read twice is noted once.
      notes: current.notes.includes(line) ? current.notes : [current.notes, line].filter(Boolean).join(' · '),
    }))
  }

  const isReading = useIsReadingCnic()
  const save = () => {
    const record = {
      ...fields,
      phone: fields.phone || null,
      cnic: fields.cnic || null,
      city: fields.city || null,
      address: fields.address || null,
      notes: fields.notes || null,
    }
    const onSuccess = (saved: Party) => onDone(saved)
    if (party) edit.mutate({ id: party.id, ...record }, { onSuccess })
    else add.mutate({ ...record, name_ur: null, whatsapp: null }, { onSuccess })
  }

  return (
    <Form onSubmit={save}>
      <TextField
        label="party.name"
        help="common.name"
        required
        minLength={2}
        maxLength={120}
        autoComplete="off"
        {...field('name')}
      />
      <PhoneField label="party.phoneOpt" {...field('phone')} />
      <KindChoice value={fields.kinds} onChange={(kinds) => set({ kinds })} />
      <OnOff
        box
        text="party.moreDetails"
        hint="party.moreDetailsHint"
        help="party.moreDetails"
        value={detailed}
        onChange={setDetailed}
      />
      {detailed && (
        <>
          <CnicPhotoReader onRead={takeReading} />
          <CnicField label="party.cnic" {...field('cnic')} />
          <TextField label="party.city" help="party.city" maxLength={80} {...field('city')} />
          <TextField label="party.address" help="common.address" maxLength={300} {...field('address')} />
          <TextField label="common.notes" help="common.notes" maxLength={2000} {...field('notes')} />
          <OnOff
            text="party.wholesale"
            hint="party.wholesaleHint"
            help="party.wholesale"
            value={fields.wholesale}
            onChange={(wholesale) => set({ wholesale })}
          />
        </>
      )}
      <ErrorNote error={error} />
      {add.error instanceof ApiError && add.error.code === 'party_phone_exists' && (
        <SamePhone phone={add.variables?.phone ?? ''} onChoose={onDone} />
      )}
      <Button
        full
        text="common.save"
        loading={add.isPending || edit.isPending || (isReading && !fields.cnic)}
        disabled={!fields.kinds.length}
      />
    </Form>
  )
}

const fieldsOf = (party: Party | undefined, defaultKinds: PartyKind[]) => ({
  name: party?.name ?? '',
  phone: party?.phone ?? '',
  kinds: party?.kinds ?? defaultKinds,
  cnic: party?.cnic ?? '',
  city: party?.city ?? '',
  address: party?.address ?? '',
  notes: party?.notes ?? '',
  wholesale: party?.wholesale ?? false,
})
type Fields = ReturnType<typeof fieldsOf>

const hasDetails = ({ cnic, city, address, notes, wholesale }: Fields) =>
  Boolean(cnic || city || address || notes || wholesale)

/** Who has the number already: most likely the person that is being written down. */
function SamePhone({ phone, onChoose }: { phone: string; onChoose: (party: Party) => void }) {
  const { pick, cls } = useUiLanguage()
  const digits = digitsOnly(phone).slice(-10)
  const { data: owners } = useShopQuery(
    ['parties', 'same-phone', digits],
    digits.length < 7 ? null : `/api/v1/parties?q=${digits}`,
  )
  if (!owners?.length) return null
  return (
    <div className="space-y-2">
      <Text text="party.alreadySaved" bold />
      <CardList>
        {owners.slice(0, 3).map((owner) => (
          <ListRow
            key={owner.id}
            whole
            title={owner.name}
            sub={<span className="number">{owner.phone}</span>}
            right={
              <span className={`font-semibold text-emerald-deep ${cls('sm')}`}>{pick('party.useThis')}</span>
            }
            onClick={() => onChoose(owner)}
          />
        ))}
      </CardList>
    </div>
  )
}
