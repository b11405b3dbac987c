import { Headphones, Laptop, type LucideIcon, Package, Smartphone, Tablet, Trash2, Watch } from 'lucide-react'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { formatNumber, formatWhole, withCurrency } from '../../foundation/format/index.ts'
import {
  AmountField,
  Button,
  CardList,
  HelpButton,
  IconButton,
  InlineButton,
  ListRow,
  NumberField,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { CataloguePicker } from './CataloguePicker.tsx'
import {
  emptyGoodsDraft,
  type GoodsDraft,
  type GoodsKind,
  type GoodsLine,
  goodsKinds,
  goodsName,
  isDeviceCategory,
  isDraftStarted,
  parseGoodsLine,
  sumGoodsLines,
} from './oldGoods.ts'

const tilesByKind: Record<GoodsKind, { text: TextKey; icon: LucideIcon }> = {
  phone: { text: 'devcat.phone', icon: Smartphone },
  tablet: { text: 'devcat.tablet', icon: Tablet },
  watch: { text: 'devcat.watch', icon: Watch },
  laptop: { text: 'devcat.laptop', icon: Laptop },
  accessory: { text: 'old.type.accessory', icon: Headphones },
  other: { text: 'old.type.other', icon: Package },
}

interface Props {
  lines: GoodsLine[]
  draft: GoodsDraft
  onChange: (lines: GoodsLine[], draft: GoodsDraft) => void
  onNext: () => void
}

/** Lists the goods of an old balance, each with its quantity and rate. */
export function OldGoodsStep({ lines, draft, onChange, onNext }: Props) {
  const line = parseGoodsLine(draft)
  const setDraft = (newDraft: GoodsDraft) => onChange(lines, newDraft)
  const addLine = () => {
    if (line) onChange([...lines, line], emptyGoodsDraft)
  }
  const goToNextStep = () => {
    // The user may not have tapped "Add" for the last goods.
    addLine()
    onNext()
  }
  return (
    <div className="space-y-4">
      <div className="flex items-center gap-1.5">
        <Text text="old.q3" size="lg" bold />
        <HelpButton term="old.goods" />
      </div>
      {lines.length > 0 && (
        <GoodsLines
          lines={lines}
          onRemove={(index) =>
            onChange(
              lines.filter((_, i) => i !== index),
              draft,
            )
          }
        />
      )}
      <div data-part="goods">
        {draft.kind ? (
          <LineForm key={draft.kind} kind={draft.kind} draft={draft} onChange={setDraft} onAdd={addLine} />
        ) : (
          <KindTiles
            question={lines.length ? 'old.another' : 'devcat.what'}
            onChoose={(kind) =>
              setDraft({ ...emptyGoodsDraft, kind, typedName: isDeviceCategory(kind) ? null : '' })
            }
          />
        )}
      </div>
      <Button
        type="button"
        full
        text="common.next"
        missingField={(isDraftStarted(draft) ? line : lines.length) ? undefined : 'goods'}
        onClick={goToNextStep}
      />
    </div>
  )
}

function GoodsLines({ lines, onRemove }: { lines: GoodsLine[]; onRemove: (index: number) => void }) {
  return (
    <CardList>
      {lines.map((line, i) => (
        <ListRow
          key={i}
          wrap
          title={line.description}
          sub={<LineSum line={line} />}
          actions={
            <IconButton
              icon={<Trash2 size={17} />}
              label="crud.delete"
              tone="text-payable"
              onClick={() => onRemove(i)}
            />
          }
        />
      ))}
      <div className="flex items-center justify-between gap-3 px-4 py-2.5">
        <Text text="old.total" tone="muted" />
        <span className="number font-bold">{withCurrency(formatWhole(sumGoodsLines(lines)))}</span>
      </div>
    </CardList>
  )
}

const LineSum = ({ line }: { line: GoodsLine }) => (
  <span className="number whitespace-nowrap">
    {formatWhole(line.qty)} × {formatNumber(line.rate)} = {withCurrency(formatWhole(sumGoodsLines([line])))}
  </span>
)

function KindTiles({ question, onChoose }: { question: TextKey; onChoose: (kind: GoodsKind) => void }) {
  const { pick, cls } = useUiLanguage()
  return (
    <div className="space-y-3">
      <Text text={question} bold />
      <div className="grid grid-cols-3 gap-2">
        {goodsKinds(useTradeLines()).map((kind) => {
          const { text, icon: Icon } = tilesByKind[kind]
          return (
            <button
              key={kind}
              type="button"
              onClick={() => onChoose(kind)}
              className={`flex min-h-20 flex-col items-center justify-center gap-1 rounded-control border border-line bg-surface px-1 py-2 text-center font-semibold transition hover:shade active:scale-[0.98] ${cls('sm')}`}
            >
              <Icon size={24} className="text-khata" />
              {pick(text)}
            </button>
          )
        })}
      </div>
    </div>
  )
}

interface LineFormProps {
  kind: GoodsKind
  draft: GoodsDraft
  onChange: (draft: GoodsDraft) => void
  onAdd: () => void
}

function LineForm({ kind, draft, onChange, onAdd }: LineFormProps) {
  const { pick, cls } = useUiLanguage()
  const { text, icon: Icon } = tilesByKind[kind]
  const changeDraft = (changes: Partial<GoodsDraft>) => onChange({ ...draft, ...changes })
  const name = goodsName(draft)
  const line = parseGoodsLine(draft)
  return (
    <div className="space-y-4 rounded-card border border-line p-4">
      <div className="flex items-center gap-3">
        <Icon size={24} className="shrink-0 text-khata" />
        <Text text={text} bold className="flex-1" />
        <InlineButton text="old.changeType" onClick={() => onChange(emptyGoodsDraft)} />
      </div>
      {draft.typedName === null && isDeviceCategory(kind) ? (
        <CataloguePicker category={kind} draft={draft} changeDraft={changeDraft} />
      ) : (
        <div>
          <TextField
            label="old.item"
            autoFocus
            autoComplete="off"
            maxLength={120}
            placeholder={pick(kind === 'accessory' ? 'old.accPh' : 'old.itemPh')}
            value={draft.typedName ?? ''}
            onChange={(typedName) => changeDraft({ typedName })}
          />
          {isDeviceCategory(kind) && (
            <InlineButton text="old.fromList" onClick={() => changeDraft({ typedName: null })} />
          )}
        </div>
      )}
      {name && (
        <>
          <div className="grid grid-cols-2 gap-3">
            <NumberField
              label="old.qty"
              inputMode="numeric"
              value={draft.qty}
              onChange={(qty) => changeDraft({ qty })}
            />
            <AmountField
              compact
              label="old.rate"
              value={draft.rate}
              onChange={(rate) => changeDraft({ rate })}
            />
          </div>
          {line && (
            <p className={`break-words ${cls('md')}`}>
              <bdi>{line.description}</bdi> · <LineSum line={line} />
            </p>
          )}
          <Button
            type="button"
            variant="secondary"
            full
            text="old.addItem"
            missingField={line ? undefined : 'goods'}
            onClick={onAdd}
          />
        </>
      )}
    </div>
  )
}
