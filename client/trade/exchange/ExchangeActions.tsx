import { BillActions } from '../../foundation/corrections/index.ts'
import { Text, WithHelp } from '../../foundation/kit/index.ts'

/** The purchase and the sale of an exchange pay each other, so they can only be deleted together. */
export const ExchangeActions = (exchange: { id: string; no: string }) => (
  <div className="space-y-1">
    <WithHelp help="void">
      <BillActions kind="exchange" label="del.deleteExchange" {...exchange} />
    </WithHelp>
    <Text text="exchange.enterAnew" size="sm" tone="muted" />
  </div>
)
