import { Checkbox, Section, Text, toggleValue } from '../foundation/kit/index.ts'

const tradeLines = ['mobiles', 'laptops', 'accessories'] as const
type TradeLine = (typeof tradeLines)[number]

// The list contains `laptops` and `accessories` if the shop sells them. For phones it is the other way round: `no_mobiles` means
// that the shop sells none.
const moduleForKind = (kind: TradeLine) => (kind === 'mobiles' ? 'no_mobiles' : kind)

interface Props {
  /** `null`: the shop has no list, and trades all three lines of goods. */
  value: string[] | null
  onChange: (modules: string[]) => void
}

export function TradeLinePicker({ value, onChange }: Props) {
  const modules = value ?? ['laptops', 'accessories']
  const soldKinds = tradeLines.filter(
    (kind) => modules.includes(moduleForKind(kind)) !== (kind === 'mobiles'),
  )
  return (
    <div data-testid="trade-picker">
      <Section title="admin.trade.title" help="admin.trade">
        <div className="space-y-2">
          <Text text="admin.trade.hint" size="sm" tone="muted" />
          {tradeLines.map((kind) => (
            <div
              key={kind}
              className={`rounded-control border px-3 ${soldKinds.includes(kind) ? 'border-ink' : 'border-line'}`}
            >
              <Checkbox
                text={`pkg.line.${kind}`}
                testid={`trade-${kind}`}
                value={soldKinds.includes(kind)}
                disabled={soldKinds.length === 1 && soldKinds.includes(kind)}
                onChange={() => onChange(toggleValue(modules, moduleForKind(kind)))}
              />
            </div>
          ))}
        </div>
      </Section>
    </div>
  )
}
