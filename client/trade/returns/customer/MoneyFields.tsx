import type { CashAccount } from '../../../../contract/money/accounts.ts'
import { roundDownRupees } from '../../../../contract/money.ts'
import { findDefaultAccount } from '../../../foundation/connection/reads.ts'
import { formatWhole } from '../../../foundation/format/index.ts'
import {
  AmountField,
  ChoiceChips,
  clickMainButton,
  KeyValueRow,
  Notice,
  onEnter,
} from '../../../foundation/kit/index.ts'
import { nameOf } from '../../../foundation/text/translator.ts'
import { NewBalanceNotice } from '../../NewBalanceNotice.tsx'
import type { CalculatedReturn, DraftProps } from './draft.ts'

interface Props extends DraftProps {
  calculation: CalculatedReturn
  accounts: CashAccount[]
}

/** The amount credited to the customer, the part that is paid out, and what happens with the rest. */
export function MoneyFields({
  draft,
  changeDraft,
  calculation: { money, hasKhata, source: refundSource },
  accounts,
}: Props) {
  const defaultAccount = findDefaultAccount(accounts)
  const sourceOptions = [
    ...accounts.map((account) => ({
      value: account.id,
      text: account === defaultAccount ? ('counter.cash' as const) : nameOf(account),
    })),
    ...(hasKhata ? [{ value: 'khata', text: 'counter.toKhata' as const }] : []),
  ]
  return (
    <>
      {hasKhata && (
        <AmountField
          compact
          label="counter.returnCredit"
          hint="counter.returnCreditHint"
          help="sale.returnCredit"
          value={draft.credit ?? String(money.value)}
          maxValue={money.value}
          onChange={(credit) => changeDraft({ credit })}
          onKeyDown={onEnter(clickMainButton)}
        />
      )}
      {money.maxRefund === 0 ? (
        <Notice tone="plain" title="ret.nothingBack" help="sale.onUdhaarOnly" />
      ) : (
        <div className="card space-y-4 px-4 pt-2 pb-4">
          <KeyValueRow
            k="ret.dueBack"
            help="sale.paidForIt"
            v={<span className="number text-lg">{formatWhole(money.maxRefund)}</span>}
          />
          <ChoiceChips
            label="counter.giveFrom"
            help="sale.giveFrom"
            options={sourceOptions}
            value={refundSource}
            onChange={(refundSource) => changeDraft({ source: refundSource })}
          />
          {refundSource !== 'khata' && (
            <AmountField
              label="counter.giveBack"
              help="sale.giveBack"
              value={draft.refund ?? String(money.refund)}
              maxValue={roundDownRupees(money.maxRefund)}
              onChange={(refund) => changeDraft({ refund })}
              onKeyDown={onEnter(clickMainButton)}
            />
          )}
          {refundSource !== 'khata' && hasKhata && money.remainder > 0 && (
            <ChoiceChips
              label="counter.restGoes"
              help="sale.restGoes"
              options={
                [
                  { value: 'khata', text: 'counter.toKhata' },
                  { value: 'cut', text: 'counter.restCut' },
                ] as const
              }
              value={draft.remainderTo}
              onChange={(remainderTo) => changeDraft({ remainderTo })}
            />
          )}
        </div>
      )}
      {money.kept >= 1 && (
        <div data-testid="return-cut" className="card px-4 py-2">
          <KeyValueRow
            k="counter.cut"
            help="cut"
            v={<span className="number text-lg">{formatWhole(money.kept)}</span>}
          />
        </div>
      )}
      {hasKhata && <NewBalanceNotice isBillBalance balance={money.balance} formatAmount={formatWhole} />}
    </>
  )
}
