import { Checkbox, Section, Text, toggleValue } from '../foundation/kit/index.ts'

const tradeLines = ['mobiles', 'laptops', 'accessories'] as const
type TradeLine = (typeof tradeLines)[number]

// The list contains `laptops` and `accessories` if the shop sells them. For phones it is the other way round: `no_mobiles` means
// that the shop sells none.
const moduleForTradeLine = (tradeLine: TradeLine) => (tradeLine === 'mobiles' ? 'no_mobiles' : tradeLine)

interface Props {
  /** `null`: the shop has no list, and trades all three lines of goods. */
  value: string[] | null
  onChange: (modules: string[]) => void
}

export function TradeLinePicker({ value, onChange }: Props) {
  const modules = value ?? ['laptops', 'accessories']
  // A shop sells laptops if `laptops` is in the list, but phones if `no_mobiles` is not.
  const soldTradeLines = tradeLines.filter(
    (tradeLine) => modules.includes(moduleForTradeLine(tradeLine)) !== (tradeLine === 'mobiles'),
  )
  return (
    <div data-testid="trade-picker">
      <Section title="admin.trade.title" help="admin.trade">
        <div className="space-y-2">
          <Text text="admin.trade.hint" size="sm" tone="muted" />
          {tradeLines.map((tradeLine) => (
            <div
              key={tradeLine}
              className={`rounded-control border px-3 ${soldTradeLines.includes(tradeLine) ? 'border-ink' : 'border-line'}`}
            >
              <Checkbox
                text={`pkg.line.${tradeLine}`}
                testid={`trade-${tradeLine}`}
                value={soldTradeLines.includes(tradeLine)}
                disabled={soldTradeLines.length === 1 && soldTradeLines.includes(tradeLine)}
                onChange={() => onChange(toggleValue(modules, moduleForTradeLine(tradeLine)))}
              />
            </div>
          ))}
        </div>
      </Section>
    </div>
  )
}
