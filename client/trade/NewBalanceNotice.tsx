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

/** Says who owes whom after a return or an exchange. */
export function NewBalanceNotice({ balance, formatAmount, help, isBillBalance }: Props) {
  return (
    <Notice
      tone={balance > 0 ? 'receivable' : balance < 0 ? 'payable' : 'ok'}
      help={help}
      testid="balance-after"
    >
      {isBillBalance && <Text text="exchange.onThisBill" size="sm" tone="inherit" />}
      <div className="flex items-center justify-between gap-3">
        <Text text={newBalanceText(balance)} tone="inherit" bold />
        {balance !== 0 && (
          <span className="number shrink-0 text-xl font-extrabold">{formatAmount(Math.abs(balance))}</span>
        )}
      </div>
    </Notice>
  )
}

export const newBalanceText = (balance: number) =>
  balance > 0 ? 'exchange.toGet' : balance < 0 ? 'exchange.toGive' : 'exchange.settled'
