import { dueDayOfMonth } from '../../../../contract/trade/schedule.ts'
import { installmentMonths } from '../../../../contract/trade/values.ts'
import { formatWhole } from '../../../foundation/format/index.ts'
import {
  AmountField,
  ChoiceChips,
  CnicField,
  DateField,
  KeyValueRow,
  MoneyAmount,
  NumberField,
  PhoneField,
  Section,
  Text,
  TextField,
} from '../../../foundation/kit/index.ts'
import { withValues } from '../../../foundation/text/translator.ts'
import { type InstallmentDraft, toAmountFieldText } from '../draft.ts'
import type { SaleDraftProps } from '../figures.ts'
import { maxDueDay } from '../rules.ts'
import { CustomerPicker, FreeMoneyNotice, KhataPanel, tooLargeError } from './paymentFields.tsx'

const monthChoices = installmentMonths.map(String).map((months) => ({ value: months, text: { en: months } }))

export function InstallmentPanel({ draft, figures, changeDraft }: SaleDraftProps) {
  const { inst: installments } = draft
  const changePlan = (changes: Partial<InstallmentDraft>) =>
    changeDraft({ inst: { ...installments, ...changes } })
  return (
    <KhataPanel>
      <CustomerPicker draft={draft} changeDraft={changeDraft} />
      <FreeMoneyNotice figures={figures} />
      <div className="space-y-4">
        {draft.payment.method === 'remittance' ? (
          // Money from abroad is typed in a field above, and only shown here.
          <KeyValueRow
            k="inst.advance"
            help="sale.inst.advance"
            v={<MoneyAmount value={figures.paid} tone="ink" size="lg" />}
          />
        ) : (
          <AmountField
            label="inst.advance"
            hint="inst.advanceHint"
            help="sale.inst.advance"
            error={tooLargeError(Number(draft.paidNow), figures.total)}
            value={draft.paidNow}
            onChange={(paidNow) => changeDraft({ paidNow })}
          />
        )}
        <ChoiceChips
          label="inst.months"
          help="sale.inst.months"
          options={monthChoices}
          value={installments.months}
          onChange={(months) => changePlan({ months, monthly: '' })}
        />
        <div data-part="plan" className="grid grid-cols-[3fr_2fr] gap-2">
          <AmountField
            compact
            label="inst.monthly"
            help="sale.inst.monthly"
            error={draft.party && !figures.isPlanValid ? 'inst.nothingForLast' : undefined}
            value={installments.monthly}
            // Default: the amount of equal installments.
            fallbackValue={toAmountFieldText(figures.monthly)}
            onChange={(monthly) => changePlan({ monthly })}
          />
          <NumberField
            decimals={0}
            label="inst.dueDay"
            help="sale.inst.dueDay"
            error={tooLargeError(Number(installments.dueDay), maxDueDay)}
            // Default: the day of the first due date.
            value={installments.dueDay}
            fallbackValue={String(dueDayOfMonth(null, installments.firstDue))}
            onChange={(dueDay) => changePlan({ dueDay })}
          />
        </div>
        <DateField
          label="inst.firstDue"
          hint="inst.firstDueHint"
          help="sale.inst.firstDue"
          value={installments.firstDue}
          onChange={(firstDue) => changePlan({ firstDue })}
        />
        <Text
          text={withValues('inst.summary', {
            rest: formatWhole(figures.unpaid),
            m: installments.months,
            x: formatWhole(figures.monthly),
          })}
          bold
        />
      </div>
      <Section title="inst.guarantor" help="sale.inst.guarantor">
        <TextField
          label="inst.gName"
          help="sale.inst.gName"
          maxLength={120}
          value={installments.gName}
          onChange={(gName) => changePlan({ gName })}
        />
        <PhoneField
          label="inst.gPhone"
          value={installments.gPhone}
          onChange={(gPhone) => changePlan({ gPhone })}
        />
        <CnicField
          label="inst.gCnic"
          help="sale.inst.gCnic"
          value={installments.gCnic}
          onChange={(gCnic) => changePlan({ gCnic })}
        />
      </Section>
    </KhataPanel>
  )
}
