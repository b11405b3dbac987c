import { Notice, Text } from '../foundation/kit/index.ts'
import type { HelpTerm } from '../help/terms.ts'

interface Props {
  /** Positive: the customer owes the shop. */
  balance: number
  formatAmount: (size: number) => string
  help?: HelpTerm
  /** The balance of one bill, not of the whole khata. */
  isBillBalance?: boolean
}

/** Says who owes whom after a return or an exchange. `customerOwes`, `shopOwes` and `nobodyOwes` each hold a text and a colour. */
export function NewBalanceNotice({ balance, formatAmount, help, isBillBalance }: Props) {
  const [text, tone] = balance > 0 ? customerOwes : balance < 0 ? shopOwes : nobodyOwes
  return (
    <Notice tone={tone} help={help} testid="balance-after">
      {isBillBalance && <Text text="exchange.onThisBill" size="sm" tone="inherit" />}
      <div className="flex items-center justify-between gap-3">
        <Text text={text} tone="inherit" bold />
        {balance !== 0 && (
          <span className="number shrink-0 text-xl font-extrabold">{formatAmount(Math.abs(balance))}</span>
        )}
      </div>
    </Notice>
  )
}

const customerOwes = ['exchange.toGet', 'receivable'] as const
const shopOwes = ['exchange.toGive', 'payable'] as const
const nobodyOwes = ['exchange.settled', 'ok'] as const
