import { BillActions } from '../../foundation/corrections/index.ts'
import { Text, WithHelp } from '../../foundation/kit/index.ts'

const enterAnew = {
  en: 'On the wrong person? Delete the exchange and enter it anew.',
  roman: 'Ghalat naam par hai? Exchange delete kar ke naye sire se likhein.',
  ur: 'غلط نام پر ہے؟ ایکسچینج ڈیلیٹ کر کے نئے سرے سے لکھیں۔',
}

/** On either bill of an exchange: the two pay each other, so neither is edited, moved or deleted by itself. */
export const ExchangeActions = (exchange: { id: string; no: string }) => (
  <div className="space-y-1">
    <WithHelp help="void">
      <BillActions kind="exchange" label="del.deleteExchange" {...exchange} />
    </WithHelp>
    <Text text={enterAnew} size="sm" tone="muted" />
  </div>
)
