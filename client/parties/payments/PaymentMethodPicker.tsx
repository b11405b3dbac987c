/*
 * Lets the user choose how something was paid and fill in the fields of that method. Nothing is
 * stored here: the whole draft comes in through `value`, and an edit goes out through `onChange`
 * as a complete new draft. The details components share one pair of props, the draft and
 * `changeDraft`, which merges their partial change into it. Cash and udhaar have no details, so
 * only the tiles show for them. The lists of banks, services, statuses and currencies are built
 * once, when the module loads.
 */
import { Banknote, BookUser, Globe, type LucideIcon, ScrollText, Smartphone } from 'lucide-react'
import type { ReactNode } from 'react'
import { bankList } from '../../../contract/money/banks.ts'
import { remittanceStatuses } from '../../../contract/money/books.ts'
import { currencySymbol } from '../../foundation/format/index.ts'
import {
  AmountField,
  ChoiceCards,
  ChoiceChips,
  DateField,
  KeyValueRow,
  LabelledSelect,
  MoneyAmount,
  NumberField,
  TextField,
} from '../../foundation/kit/index.ts'
import { type TextValue, withValues } from '../../foundation/text/translator.ts'
import { useResolvedDay } from '../../foundation/today.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'
import { quickBanks, remittanceCurrencies, remittanceServices } from './paymentChoices.ts'
import { type PaymentDraft, remittanceRupees } from './paymentDraft.ts'

interface Props {
  value: PaymentDraft
  /**
   * Gets the complete draft, not only the changed fields, so the parent can store it as it is.
   */
  onChange: (draft: PaymentDraft) => void
  /** Offers remittances: money from abroad. */
  offersRemittance?: boolean
  /** Offers udhaar, which leaves the bill unpaid. */
  offersUdhaar?: boolean
}

/** Asks how something was paid, and for the details that the chosen method needs. */
export function PaymentMethodPicker({
  value,
  onChange,
  offersRemittance = false,
  offersUdhaar = true,
}: Props) {
  // Both flags only hide a tile. A draft whose method is hidden keeps that method, and its details
  // still show, because the checks below look at `value.method` alone.
  const offeredMethods = methods.filter(
    ({ method }) => (method !== 'remittance' || offersRemittance) && (method !== 'udhaar' || offersUdhaar),
  )
  const detailsProps = {
    draft: value,
    // Merges into the `value` of the current render. Two calls in one event would start from the
    // same draft, and the second would undo the first, so fields that change together belong in
    // one call.
    changeDraft: (changes: Partial<PaymentDraft>) => onChange({ ...value, ...changes }),
  }
  return (
    <div className="space-y-3">
      <ChoiceCards
        columns={3}
        options={offeredMethods.map(({ method, icon: Icon, ...tile }) => ({
          ...tile,
          value: method,
          icon: <Icon size={22} />,
        }))}
        value={value.method}
        onChange={(method) => detailsProps.changeDraft({ method })}
      />
      {value.method === 'online' && <OnlineDetails {...detailsProps} />}
      {value.method === 'cheque' && <ChequeDetails {...detailsProps} />}
      {value.method === 'remittance' && <RemittanceDetails {...detailsProps} />}
    </div>
  )
}

interface Method {
  method: PaymentDraft['method']
  icon: LucideIcon
  text: TextKey
  help: HelpTerm
}
/**
 * The tiles appear in this order. `text` and `help` reach `ChoiceCards` through the `...tile`
 * spread above, so their names must match the options that it expects.
 */
const methods: Method[] = [
  { method: 'cash', icon: Banknote, text: 'counter.cash', help: 'pay.cash' },
  { method: 'online', icon: Smartphone, text: 'paym.online', help: 'pay.online' },
  { method: 'cheque', icon: ScrollText, text: 'paym.cheque', help: 'cheque' },
  { method: 'remittance', icon: Globe, text: 'paym.remittance', help: 'remittance' },
  { method: 'udhaar', icon: BookUser, text: 'counter.udhaar', help: 'udhaar' },
]

interface DetailsProps {
  draft: PaymentDraft
  changeDraft: (changes: Partial<PaymentDraft>) => void
}

const DetailsCard = ({ children }: { children: ReactNode }) => (
  <div className="space-y-4 rounded-card border border-line bg-ground p-3">{children}</div>
)

const OnlineDetails = ({ draft, changeDraft }: DetailsProps) => (
  <DetailsCard>
    <BankChooser label="paym.whichBank" bank={draft.bank} onChoose={(bank) => changeDraft({ bank })} />
    <TextField
      dir="ltr"
      label="paym.tid"
      help="tid"
      placeholder="TID / Ref"
      autoComplete="off"
      maxLength={80}
      value={draft.reference}
      onChange={(reference) => changeDraft({ reference })}
    />
  </DetailsCard>
)

/**
 * Uses the same `bank` and `reference` fields as an online payment, so a transaction id typed
 * there appears here as the cheque number after a switch. The draft may hold the date as an offset
 * from today. It is resolved only for display, and the offset stays in the draft until the user
 * picks a day.
 */
const ChequeDetails = ({ draft, changeDraft }: DetailsProps) => (
  <DetailsCard>
    <BankChooser label="paym.chequeBank" bank={draft.bank} onChoose={(bank) => changeDraft({ bank })} />
    <div className="grid grid-cols-2 items-start gap-2">
      <TextField
        dir="ltr"
        label="paym.chequeNo"
        help="cheque"
        inputMode="numeric"
        autoComplete="off"
        maxLength={30}
        value={draft.reference}
        onChange={(reference) => changeDraft({ reference })}
      />
      <DateField
        label="paym.chequeDate"
        help="pay.chequeDate"
        value={useResolvedDay(draft.chequeDate)}
        onChange={(chequeDate) => changeDraft({ chequeDate })}
      />
    </div>
  </DetailsCard>
)

interface BankProps {
  label: TextKey
  bank: string
  onChoose: (bank: string) => void
}

/**
 * Two controls for one value: the chips offer the common banks and the select offers the rest. The
 * select is blanked while a quick bank is chosen, so that only one of them shows a choice. With
 * `HBL` the chip is marked, and with a bank outside `quickBanks` the select shows it.
 */
function BankChooser({ label, bank, onChoose }: BankProps) {
  return (
    <>
      <ChoiceChips
        label={label}
        help="pay.bank"
        options={quickBankOptions}
        value={bank}
        onChange={onChoose}
      />
      <LabelledSelect
        label="paym.otherBank"
        options={otherBankOptions}
        value={quickBanks.includes(bank) ? '' : bank}
        onChange={onChoose}
      />
    </>
  )
}

// Only these two names are translated. The names of banks and services are the same in every language.
const translatedNames: Record<string, TextValue> = {
  Other: 'pay.other',
  'Bank transfer': 'paym.bankTransfer',
}
/**
 * The plain name is both the stored value and the label. Translating a name here changes what is
 * shown, never what is saved.
 */
const toChoice = (name: string) => ({ value: name, text: translatedNames[name] ?? { en: name } })
const quickBankOptions = quickBanks.map(toChoice)
/**
 * Leaves out the quick banks, so that no bank is offered twice. The names are compared exactly: a
 * different spelling in `quickBanks` would put the bank in both controls.
 */
const otherBankOptions = bankList.filter((name) => !quickBanks.includes(name)).map(toChoice)
const serviceOptions = remittanceServices.map(toChoice)
/**
 * `as const` keeps the text as a template literal type, which can be checked against the known
 * text keys. Without it, the type would widen to `string`.
 */
const statusOptions = remittanceStatuses.map((status) => ({
  value: status,
  text: `paym.st.${status}` as const,
}))
/**
 * The code comes before the country in both languages, for example `SAR Saudi Arabia`.
 */
const currencyOptions = remittanceCurrencies.map(({ code, country }) => ({
  value: code,
  text: { en: `${code} ${country.en}`, ur: `${code} ${country.ur}` },
}))

/**
 * The rupees are calculated from `foreign` and `rate` in each render and are not stored in the
 * draft: 500 at a rate of 74.83 shows 37,415. Service and status are optional, so tapping the
 * chosen chip again clears it. The currency has no such toggle, because `paymentDetailsOf` needs
 * one to find the country.
 */
function RemittanceDetails({ draft, changeDraft }: DetailsProps) {
  const { currency } = draft
  // The currency symbol is appended to the English label only, which gives `1 SAR = Rs.`. The Urdu
  // text is used as it is.
  const rateTexts = withValues('paym.rate', { code: currency })
  return (
    <DetailsCard>
      <ChoiceChips
        label="paym.fromWhere"
        help="remittance"
        options={currencyOptions}
        value={currency}
        onChange={(code) => changeDraft({ currency: code })}
      />
      <div className="grid grid-cols-2 items-end gap-2">
        <NumberField
          label={withValues('paym.foreignAmount', { code: currency })}
          help="pay.foreign"
          value={draft.foreign}
          onChange={(foreign) => changeDraft({ foreign })}
        />
        <NumberField
          label={{ en: `${rateTexts.en} ${currencySymbol()}`, ur: rateTexts.ur }}
          help="pay.rate"
          decimals={4}
          value={draft.rate}
          onChange={(rate) => changeDraft({ rate })}
        />
      </div>
      <KeyValueRow
        k="paym.inRupees"
        help="pay.inRupees"
        v={<MoneyAmount value={remittanceRupees(draft)} tone="ink" size="lg" />}
      />
      <TextField
        label="paym.sender"
        help="pay.sender"
        autoComplete="off"
        maxLength={120}
        value={draft.sender}
        onChange={(sender) => changeDraft({ sender })}
      />
      <ChoiceChips
        label="paym.service"
        help="pay.service"
        options={serviceOptions}
        value={draft.service}
        onChange={(service) => changeDraft({ service: service === draft.service ? '' : service })}
      />
      <TextField
        dir="ltr"
        label="paym.refOpt"
        help="pay.mtcn"
        placeholder="MTCN / Ref"
        autoComplete="off"
        maxLength={80}
        value={draft.reference}
        onChange={(reference) => changeDraft({ reference })}
      />
      <div className="grid grid-cols-2 gap-2">
        <AmountField
          compact
          label="paym.fee"
          help="pay.fee"
          hint="paym.feeHint"
          value={draft.fee}
          onChange={(fee) => changeDraft({ fee })}
        />
        <ChoiceChips
          label="paym.status"
          help="pay.status"
          options={statusOptions}
          value={draft.status || undefined}
          onChange={(status) => changeDraft({ status: status === draft.status ? '' : status })}
        />
      </div>
    </DetailsCard>
  )
}
