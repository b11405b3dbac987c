import type { CashAccount } from '../../../../contract/ledger/accounts.ts'
import { roundDownRupees } from '../../../../contract/money.ts'
import { findDefaultAccount } from '../../../foundation/connection/reads.ts'
import { formatNumber, formatWhole } from '../../../foundation/format/index.ts'
import {
  AmountField,
  ChoiceChips,
  clickMainButton,
  KeyValueRow,
  Notice,
  onEnter,
} from '../../../foundation/kit/index.ts'
import { nameOf } from '../../../foundation/text/translator.ts'
import { BalanceAfter } from '../../BalanceAfter.tsx'
import type { CalculatedReturn, DraftProps } from './draft.ts'

interface Props extends DraftProps {
  back: CalculatedReturn
  accounts: CashAccount[]
}

/** The amount credited to the customer, the part that is paid out, and what happens with the rest. */
export function MoneyFields({ draft, set, back: { money, hasKhata, source }, accounts }: Props) {
  const drawer = findDefaultAccount(accounts)
  const sources = [
    ...accounts.map((account) => ({
      value: account.id,
      text: account === drawer ? ('counter.cash' as const) : nameOf(account),
    })),
    ...(hasKhata ? [{ value: 'khata', text: 'counter.toKhata' as const }] : []),
  ]
  return (
    <>
      {hasKhata && (
        <AmountField
          compact
          label="counter.returnCredit"
          hint="ret.lessIfKept"
          help="sale.returnCredit"
          value={draft.credit ?? String(money.value)}
          maxValue={money.value}
          onChange={(credit) => set({ credit })}
          onKeyDown={onEnter(clickMainButton)}
        />
      )}
      {money.paid === 0 ? (
        <Notice tone="plain" title="ret.nothingBack" help="sale.onUdhaarOnly" />
      ) : (
        <div className="card space-y-4 px-4 pt-2 pb-4">
          <KeyValueRow
            k="ret.dueBack"
            help="sale.paidForIt"
            v={<span className="number text-lg">{formatNumber(money.paid)}</span>}
          />
          <ChoiceChips
            label="counter.giveFrom"
            help="sale.giveFrom"
            options={sources}
            value={source}
            onChange={(source) => set({ source })}
          />
          {source !== 'khata' && (
            <AmountField
              label="counter.giveBack"
              help="sale.giveBack"
              value={draft.refund ?? String(money.refund)}
              maxValue={roundDownRupees(money.paid)}
              onChange={(refund) => set({ refund })}
              onKeyDown={onEnter(clickMainButton)}
            />
          )}
          {source !== 'khata' && hasKhata && money.rest > 0 && (
            <ChoiceChips
              label="counter.restGoes"
              help="sale.restGoes"
              options={
                [
                  { value: 'khata', text: 'counter.toKhata' },
                  { value: 'cut', text: 'counter.restCut' },
                ] as const
              }
              value={draft.rest}
              onChange={(rest) => set({ rest })}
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
      {hasKhata && <BalanceAfter ofBill balance={money.balance} format={formatWhole} />}
    </>
  )
}
