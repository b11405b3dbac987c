import { formatMoney } from '../format/money.ts'
import { type Amount, toNumber } from '../format/numbers.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

const sizes = { sm: 'text-sm', md: 'text-base', lg: 'text-2xl' }

/** The colour of a balance: to receive, to pay, or settled. */
export const balanceTone = (value: number) =>
  value > 0 ? 'text-receivable' : value < 0 ? 'text-payable' : 'text-muted'

interface Props {
  value: Amount
  /** `auto`: the colour says whether the shop will receive the amount or has to pay it. */
  tone?: 'ink' | 'muted' | 'auto'
  size?: keyof typeof sizes | undefined
  /** Shows the minus sign, where the colour alone isn't clear enough. */
  signed?: boolean
}

export function MoneyAmount({ value, tone = 'auto', size = 'md', signed: showsMinus = false }: Props) {
  const amount = toNumber(value)
  const hasMinus = amount < 0 && (showsMinus || tone !== 'auto')
  const colour = { ink: 'text-ink', muted: 'text-muted', auto: balanceTone(amount) }[tone]
  return (
    <span dir="ltr" className={`number font-semibold whitespace-nowrap ${sizes[size]} ${colour}`}>
      {hasMinus && '− '}
      {formatMoney(Math.abs(amount))}
    </span>
  )
}

/** The balance of a party's khata, with who owes whom: not everybody can tell that from the colour. */
export function PartyBalance({ value }: { value: Amount }) {
  const { ur, pick, dir } = useUiLanguage()
  const amount = toNumber(value)
  const caption = amount > 0 ? 'party.receivable' : amount < 0 ? 'party.payable' : 'party.clear'
  return (
    <span className="flex shrink-0 flex-col items-end">
      <MoneyAmount value={amount} />
      <span
        dir={dir}
        className={`max-w-24 @xl/list:max-w-none text-end text-balance text-xs font-semibold ${ur ? 'urdu leading-[1.7]' : 'leading-tight'} ${balanceTone(amount)}`}
      >
        {pick(caption)}
      </span>
    </span>
  )
}
