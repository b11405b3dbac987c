import { Copy, MessageCircle } from 'lucide-react'
import { useEffect, useState } from 'react'
import { copyText } from '../../foundation/clipboard.ts'
import { useSession, useTradeLines } from '../../foundation/connection/session.ts'
import { whatsappLink } from '../../foundation/format/index.ts'
import {
  AmountField,
  Button,
  ButtonLink,
  Column,
  Columns,
  DateField,
  LabelledSelect,
  NumberField,
  Section,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { ScanButton } from '../../foundation/scan/index.ts'
import { DirectionChoice, KindChoice, personLabel } from './KindChoice.tsx'
import {
  buildEntryMessage,
  calculateUnpaid,
  conditionWords,
  type EntryKind,
  type EntryMethod,
  type EntryValues,
  entryMethods,
  getAgreedAmount,
  isSaleOrPurchase,
  ptaWords,
} from './message.ts'

/** All kinds of entries share one form, so that typed values stay when the kind changes. */
const emptyForm = {
  mobile: '',
  imei: '',
  person: '',
  phone: '',
  price: '',
  paid: '',
  method: 'cash' as EntryMethod | '',
  cost: '',
  asking: '',
  condition: '' as keyof typeof conditionWords | '',
  pta: '' as keyof typeof ptaWords | '',
  battery: '',
  amount: '',
  lendDir: 'out' as 'out' | 'in',
  due: '',
  note: '',
}
type Form = typeof emptyForm

function toEntryValues(kind: EntryKind, { imei, ...form }: Form, authorName: string): EntryValues {
  const parseNumber = (text: string) => (text && !Number.isNaN(Number(text)) ? Number(text) : undefined)
  const values: EntryValues = {
    ...form,
    by: authorName,
    imeis: imei.split(/[\s,]+/).filter(Boolean),
    price: parseNumber(form.price),
    paid: parseNumber(form.paid),
    cost: parseNumber(form.cost),
    asking: parseNumber(form.asking),
    battery: parseNumber(form.battery),
    amount: parseNumber(form.amount),
    method: form.method || undefined,
    condition: form.condition || undefined,
    pta: form.pta || undefined,
  }
  return { ...values, udhaar: calculateUnpaid(getAgreedAmount(kind, values), values.paid) }
}

const keysOf = <Key extends string>(words: Record<Key, string>) => Object.keys(words) as Key[]
const conditionOptions = keysOf(conditionWords).map((value) => ({ value, text: `wa.cond.${value}` as const }))
const ptaOptions = keysOf(ptaWords).map((value) => ({ value, text: `wa.pta.${value}` as const }))
const methodOptions = entryMethods.map((value) => ({ value, text: `wa.method.${value}` as const }))

/** Writes an entry as a message that `EntryReader` can read, and offers blank forms to post in WhatsApp groups. */
export function EntryWriter() {
  const authorName = useSession((session) => session.me?.user.name ?? '')
  const { mobiles: sellsMobiles } = useTradeLines()
  const [kind, setKind] = useState<EntryKind>('sale')
  const [form, setForm] = useState(emptyForm)
  const fieldProps = <Name extends keyof Form>(name: Name) => ({
    value: form[name],
    onChange: (value: Form[Name]) => setForm((previousForm) => ({ ...previousForm, [name]: value })),
  })
  const addImei = (imei: string) =>
    setForm((previousForm) => ({
      ...previousForm,
      imei: [previousForm.imei.trim(), imei].filter(Boolean).join(', '),
    }))
  const message = buildEntryMessage(kind, toEntryValues(kind, form, authorName))
  const isPurchase = kind === 'purchase'
  return (
    <Columns>
      <Column>
        <KindChoice value={kind} onChange={setKind} />
        {isSaleOrPurchase(kind) && (
          <>
            <TextField label="wa.f.mobile" placeholder="iPhone 13 128GB" {...fieldProps('mobile')} />
            <div className="flex items-end gap-2">
              <div className="min-w-0 flex-1">
                <TextField
                  label="wa.f.imei"
                  dir="ltr"
                  inputMode="numeric"
                  autoComplete="off"
                  {...fieldProps('imei')}
                />
              </div>
              {sellsMobiles && <ScanButton size="sm" onImei={addImei} />}
            </div>
          </>
        )}
        {isPurchase && (
          <div className="grid grid-cols-2 gap-3">
            <LabelledSelect label="wa.f.condition" options={conditionOptions} {...fieldProps('condition')} />
            <LabelledSelect label="wa.f.pta" options={ptaOptions} {...fieldProps('pta')} />
            <NumberField label="wa.f.battery" suffix="%" decimals={0} {...fieldProps('battery')} />
          </div>
        )}
        <TextField label={personLabel(kind)} autoComplete="off" {...fieldProps('person')} />
        <TextField label="wa.f.phone" type="tel" dir="ltr" autoComplete="off" {...fieldProps('phone')} />
        {kind === 'sale' && <AmountField compact label="wa.f.price" {...fieldProps('price')} />}
        {isPurchase && (
          <div className="grid grid-cols-2 items-end gap-3">
            <AmountField compact label="wa.f.cost" {...fieldProps('cost')} />
            <AmountField compact label="wa.f.asking" {...fieldProps('asking')} />
          </div>
        )}
        {isSaleOrPurchase(kind) ? (
          <AmountField compact label="wa.f.paid" hint="wa.f.paidHint" {...fieldProps('paid')} />
        ) : (
          <AmountField compact label="wa.f.amount" {...fieldProps('amount')} />
        )}
        {kind === 'lending' && <DirectionChoice {...fieldProps('lendDir')} />}
        <LabelledSelect
          label="wa.f.method"
          options={methodOptions}
          emptyChoiceText={null}
          {...fieldProps('method')}
        />
        {kind === 'lending' && <DateField label="wa.f.due" {...fieldProps('due')} />}
        <TextField label="wa.f.note" autoComplete="off" {...fieldProps('note')} />
      </Column>
      <Column isSticky>
        <Section title="wa.preview" help="wa.format">
          <pre
            dir="ltr"
            data-testid="entry-message"
            className="card p-4 font-mono text-sm break-words whitespace-pre-wrap"
          >
            {message}
          </pre>
        </Section>
        <ButtonLink
          full
          icon={<MessageCircle size={20} />}
          text="wa.send"
          href={whatsappLink(null, message)}
        />
        <div className="grid grid-cols-2 gap-2">
          <CopyButton label="wa.copy" text={message} />
          <CopyButton label="wa.copyBlank" text={buildEntryMessage(kind, {}, true)} />
        </div>
        <Text text="wa.blankHint" size="sm" tone="muted" />
      </Column>
    </Columns>
  )
}

function CopyButton({ label, text }: { label: 'wa.copy' | 'wa.copyBlank'; text: string }) {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), 2_000)
    return () => clearTimeout(timer)
  }, [isCopied])
  return (
    <Button
      size="md"
      variant="secondary"
      icon={<Copy size={18} className="shrink-0" />}
      text={isCopied ? 'wa.copied' : label}
      onClick={async () => setCopied(await copyText(text))}
    />
  )
}
