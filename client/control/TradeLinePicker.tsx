import { Checkbox, Section, Text, toggleValue } from '../foundation/kit/index.ts'

const tradeLines = ['mobiles', 'laptops', 'accessories'] as const
type TradeLine = (typeof tradeLines)[number]

// The list contains `laptops` and `accessories` if the shop sells them. For phones it is the other way round: `no_mobiles` means
// that the shop sells none.
const moduleOf = (line: TradeLine) => (line === 'mobiles' ? 'no_mobiles' : line)

interface Props {
  /** `null`: the shop has no list, and trades all three lines of goods. */
  value: string[] | null
  onChange: (modules: string[]) => void
}

export function TradeLinePicker({ value, onChange }: Props) {
  const modules = value ?? ['laptops', 'accessories']
  const tradedLines = tradeLines.filter((line) => modules.includes(moduleOf(line)) !== (line === 'mobiles'))
  return (
    <div data-testid="trade-picker">
      <Section title="admin.trade.title" help="admin.trade">
        <div className="space-y-2">
          <Text text="admin.trade.hint" size="sm" tone="muted" />
          {tradeLines.map((line) => (
            <div
              key={line}
              className={`rounded-control border px-3 ${tradedLines.includes(line) ? 'border-ink' : 'border-line'}`}
            >
              <Checkbox
                text={`pkg.line.${line}`}
                testid={`trade-${line}`}
                value={tradedLines.includes(line)}
                disabled={tradedLines.length === 1 && tradedLines.includes(line)}
                onChange={() => onChange(toggleValue(modules, moduleOf(line)))}
              />
            </div>
          ))}
        </div>
      </Section>
    </div>
  )
}
