/*
 * Lists amounts of money by reason in a card, with the total at the top and a bar for the share of
 * each reason. `AuditReasonList` decides which reasons appear and in what order, then asks
 * `reasonLabel` for the text and `reasonHelp` for an optional help button. Both treat a reversal
 * specially, by its prefix.
 */
import { Card, HelpButton, ProportionBar } from '../../../foundation/kit/index.ts'
import { buildTextKey, type TextValue, translator } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import type { TextKey } from '../../../texts/index.ts'
import { InlineNumber } from '../frame/index.ts'

/** Why money came in or went out, such as `sales_now`. The reversal of such an entry has the reason `reversal_of_sales_now`. */
type CashReason = string

const reversalPrefix = 'reversal_of_'

/**
 * Calls itself with the rest of the reason after the prefix. `reversal_of_sales_now` becomes the
 * text for "reversal", a colon and the label of `sales_now`.
 */
export const reasonLabel = (reason: CashReason, pick: (text: TextValue) => string): string =>
  reason.startsWith(reversalPrefix)
    ? `${pick('audit.reason.reversal')}: ${reasonLabel(reason.slice(reversalPrefix.length), pick)}`
    : pick(buildTextKey('audit.reason.', reason))

type KnownReason<Key = TextKey> = Key extends `audit.reason.${infer Reason}` ? Reason : never
/**
 * Checks the texts at runtime, and tells the compiler that the reason belongs to an existing key.
 * `reasonHelp` needs this to build a typed help term.
 */
const isKnownReason = (reason: string): reason is KnownReason => translator.has(`audit.reason.${reason}`)

/**
 * All reversals share one help term, whatever they reverse. For a reason without a text the result
 * is `false`, and the list then shows no help button.
 */
function reasonHelp(reason: CashReason) {
  const baseReason = reason.startsWith(reversalPrefix) ? 'reversal' : reason
  return isKnownReason(baseReason) && (`audit.finance.reason.${baseReason}` as const)
}

interface Props {
  title: TextValue
  help: HelpTerm
  /** The order in which the reasons are listed. All others come last. */
  reasonOrder: CashReason[]
  amounts: Record<CashReason, number>
  /**
   * Shown as given, not added up from `amounts`. It is also the divisor for the bars: 250 of 1000
   * gives 0.25. A total of 0 gives the proportion 0 instead of a division by zero.
   */
  total: number
  tone: 'ok' | 'payable'
}

/** Lists the money that came in or went out, by reason. */
export function AuditReasonList({ title, help, reasonOrder, amounts, total, tone }: Props) {
  const { pick, cls } = useUiLanguage()
  // The set keeps the first position of a duplicate, so `reasonOrder` comes first. The filter
  // drops reasons whose amount is missing or 0. With the order a, b and the amounts b: 5, c: 3, a:
  // 0, the list is b, c.
  const reasons = [...new Set([...reasonOrder, ...Object.keys(amounts)])].filter((reason) => amounts[reason])
  return (
    <Card
      title={title}
      help={help}
      right={
        <InlineNumber
          className={`text-xl font-extrabold ${tone === 'ok' ? 'text-emerald-deep' : 'text-payable'}`}
        >
          {total}
        </InlineNumber>
      }
    >
      {reasons.length === 0 && <p className="text-muted">—</p>}
      {reasons.length > 0 && (
        <ul className="space-y-2">
          {reasons.map((reason) => {
            const helpTerm = reasonHelp(reason)
            return (
              <li key={reason}>
                <div className={`flex min-h-8 items-center gap-1 ${cls('sm')}`}>
                  {reasonLabel(reason, pick)}
                  {helpTerm && <HelpButton term={helpTerm} size="sm" />}
                  <span className="ms-auto">
                    <InlineNumber className="text-sm font-bold">{amounts[reason]}</InlineNumber>
                  </span>
                </div>
                <ProportionBar
                  tone={tone}
                  proportion={total && Math.round((amounts[reason]! / total) * 100) / 100}
                />
              </li>
            )
          })}
        </ul>
      )}
    </Card>
  )
}
