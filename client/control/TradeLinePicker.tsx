import { Checkbox, Section, Text, toggleValue } from '../foundation/kit/index.ts'

const lines = ['mobiles', 'laptops', 'accessories'] as const
type Line = (typeof lines)[number]

// The list contains `laptops` and `accessories` if the shop sells them. For phones it is the other way round: `no_mobiles` means
// that the shop sells none.
const entryOf = (line: Line) => (line === 'mobiles' ? 'no_mobiles' : line)

interface Props {
  /** `null`: the shop has no list, and trades all three lines of goods. */
  value: string[] | null
  onChange: (list: string[]) => void
}

export function TradeLinePicker({ value, onChange }: Props) {
  const list = value ?? ['laptops', 'accessories']
  const traded = lines.filter((line) => list.includes(entryOf(line)) !== (line === 'mobiles'))
  return (
    <div data-testid="trade-picker">
      <Section title="admin.trade.title" help="admin.trade">
        <div className="space-y-2">
          <Text text="admin.trade.hint" size="sm" tone="muted" />
          {lines.map((line) => (
            <div
              key={line}
              className={`rounded-control border px-3 ${traded.includes(line) ? 'border-ink' : 'border-line'}`}
            >
              <Checkbox
                text={`pkg.line.${line}`}
                testid={`trade-${line}`}
                value={traded.includes(line)}
                disabled={traded.length === 1 && traded.includes(line)}
                onChange={() => onChange(toggleValue(list, entryOf(line)))}
              />
            </div>
          ))}
        </div>
      </Section>
    </div>
  )
}
