import { BillActions } from '../../foundation/corrections/index.ts'
import { Text, WithHelp } from '../../foundation/kit/index.ts'

/** On either bill of an exchange: the two pay each other, so neither is edited, moved or deleted by itself. */
export const ExchangeActions = (exchange: { id: string; no: string }) => (
  <div className="space-y-1">
    <WithHelp help="void">
      <BillActions kind="exchange" label="del.deleteExchange" {...exchange} />
    </WithHelp>
    <Text text="exchange.enterAnew" size="sm" tone="muted" />
  </div>
)
