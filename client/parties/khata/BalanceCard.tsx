import type { Party } from '../../../contract/parties.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { Badge, HelpButton, Text, tints } from '../../foundation/kit/index.ts'
import { BalanceSplit } from '../phones/BalanceSplit.tsx'

const sideTexts = {
  get: { text: 'counter.toGet', card: tints.khata },
  give: { text: 'counter.toGive', card: tints.expense },
  clear: { text: 'party.clear', card: 'border border-line bg-surface text-ink' },
} as const

/** Shows the balance of a khata, and what the party is to the shop, such as a customer or a dealer. */
export function BalanceCard({ party: { id, balance, kinds } }: { party: Party }) {
  const { text, card: cardClass } = sideTexts[balance > 0 ? 'get' : balance < 0 ? 'give' : 'clear']
  return (
    <section className={`rounded-card p-5 ${cardClass}`}>
      <div className="flex items-center gap-1.5">
        <Text text={text} tone="inherit" bold />
        <HelpButton term="party.balance" size="sm" />
      </div>
      <p className="mt-1 text-4xl font-extrabold break-words">
        <span className="number">{balance === 0 ? '0' : formatMoney(Math.abs(balance))}</span>
      </p>
      <BalanceSplit partyId={id} />
      <div className="mt-3 flex flex-wrap items-center gap-1.5">
        {kinds.map((kind) => (
          <Badge key={kind} text={`party.${kind}`} />
        ))}
        <HelpButton term="party.kinds" size="sm" />
      </div>
    </section>
  )
}
