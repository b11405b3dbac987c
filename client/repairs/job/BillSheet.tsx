import { Check, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { ItemRow } from '../../../contract/accessories/items.ts'
import { subtractRupees, sumOf } from '../../../contract/money.ts'
import type { RepairJob, RepairPart } from '../../../contract/repairs/repairs.ts'
import { repairStage } from '../../../contract/repairs/values.ts'
import { availableQty, searchItems } from '../../accessories/record.ts'
import { refreshShopData, useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { isPreviewStale } from '../../foundation/corrections/index.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomBar,
  BottomSheet,
  Button,
  ChipButton,
  ErrorNote,
  Figure,
  Form,
  HelpButton,
  IconButton,
  LoadState,
  MarkSheetFilledIn,
  NumberField,
  TextField,
} from '../../foundation/kit/index.ts'
import { type BillLine, itemTitle, lineFromPart, partFromItem, partFromLine } from './billLines.ts'

interface Props {
  repair: RepairJob
  onClose: () => void
  onSaved: () => void
}

/** Edits the parts and the work charge of a repair. If the phone isn't ready yet, the user can also mark it as fixed here. */
export function BillSheet({ repair, onClose, onSaved }: Props) {
  const { data: items = [], error, refetch } = useShopQuery('/api/v1/accessories')
  /** The repair as the user has seen it. The server refuses the bill if somebody else has changed the repair since. */
  const [seenRepair] = useState(repair)
  const [initialLines] = useState(() => seenRepair.parts.map(lineFromPart))
  const [lines, setLines] = useState(initialLines)
  /** The `key` of the row whose name the user is typing. Items with a similar name are suggested for it. */
  const [typingKey, setTypingKey] = useState<string>()
  const [typedLabour, setLabour] = useState<string>()
  const saveBill = useShopMutation('PATCH', () => `/api/v1/repairs/${repair.id}`)
  const isUnfinished = repairStage(seenRepair.status) !== 'ready'
  const parts = lines.map(partFromLine).filter(({ description, unit_price }) => description || unit_price)
  const hasNamelessPart = parts.some(({ description }) => !description)
  const labour = typedLabour ?? suggestLabour(seenRepair, parts)

  const changeLine = (line: BillLine, changes: Partial<BillLine>) =>
    setLines(
      lines.map((currentLine) => (currentLine === line ? { ...currentLine, ...changes } : currentLine)),
    )
  function renameLine(line: BillLine, description: string) {
    setTypingKey(line.key)
    changeLine(line, { description })
  }
  const typingLine = lines.find(({ key, accessory_id }) => key === typingKey && !accessory_id)
  /** Adds a row. An item from stock takes the place of the row whose name the user is typing. */
  function addPart(part: RepairPart) {
    const line = lineFromPart(part)
    setTypingKey(line.key)
    if (!typingLine || !part.accessory_id) return setLines([...lines, line])
    const { qty, price } = typingLine
    setLines(
      lines.map((currentLine) =>
        currentLine === typingLine ? { ...line, qty, price: price || line.price } : currentLine,
      ),
    )
  }

  const save = (isFixed: boolean) =>
    saveBill.isPending ||
    saveBill.mutate(
      {
        ...{
          parts,
          parts_token: seenRepair.parts_token,
          labour: Number(labour),
          labour_before: seenRepair.labour,
        },
        ...(isFixed && { status: 'repaired' }),
      },
      { onSuccess: onSaved, onError: (error) => void (isPreviewStale(error) && refreshShopData()) },
    )
  return (
    <BottomSheet open onClose={onClose} title="counter.billTitle">
      <Form onSubmit={() => save(false)}>
        <MarkSheetFilledIn isFilledIn={lines !== initialLines} />
        {lines.map((line) => (
          <PartLine
            key={line.key}
            line={line}
            onChange={(changes) => changeLine(line, changes)}
            onRename={(name) => renameLine(line, name)}
            onRemove={() => setLines(lines.filter((currentLine) => currentLine !== line))}
          />
        ))}
        <PartSuggestions items={items} typedName={typingLine?.description ?? ''} onAdd={addPart} />
        {error && <LoadState error={error} retry={refetch} />}
        <AmountField label="counter.labourCharge" help="repair.labour" value={labour} onChange={setLabour} />
        <Figure
          isMain
          label="common.total"
          help="repair.total"
          value={formatMoney(sumOfParts(parts) + Number(labour))}
        />
        <ErrorNote error={saveBill.error} />
        <BottomBar>
          {isUnfinished && (
            <Button
              type="button"
              className="flex-1 px-2!"
              icon={<Check size={20} />}
              text="counter.markReady"
              missingField={hasNamelessPart ? 'counter.partName' : undefined}
              loading={saveBill.isPending}
              onClick={() => save(true)}
            />
          )}
          <Button
            type="submit"
            className="flex-1 px-2!"
            variant={isUnfinished ? 'secondary' : 'primary'}
            text="common.save"
            missingField={hasNamelessPart ? 'counter.partName' : undefined}
            loading={saveBill.isPending}
          />
        </BottomBar>
      </Form>
    </BottomSheet>
  )
}

const sumOfParts = (parts: RepairPart[]) => sumOf(parts, (part) => part.qty * part.unit_price)

/** Returns the work charge. For the first bill, this is the estimate minus the parts, so that the total equals the estimate. */
function suggestLabour({ total, estimate, party_id, labour }: RepairJob, parts: RepairPart[]) {
  const amount = total === 0 && party_id ? subtractRupees(estimate, sumOfParts(parts)) : labour
  return amount ? String(amount) : ''
}

interface LineProps {
  line: BillLine
  onChange: (changes: Partial<BillLine>) => void
  onRename: (name: string) => void
  onRemove: () => void
}

const PartLine = ({ line, onChange, onRename, onRemove }: LineProps) => (
  <div className="card space-y-2 p-3">
    <TextField
      label="counter.partName"
      help="repair.part"
      maxLength={200}
      value={line.description}
      onChange={onRename}
    />
    <div className="grid grid-cols-[minmax(0,2fr)_minmax(0,3fr)_auto] items-end gap-2">
      <NumberField
        label="purchase.qty"
        help="common.qty"
        decimals={0}
        value={line.qty}
        onChange={(qty) => onChange({ qty })}
      />
      <AmountField
        compact
        label="repair.partPrice"
        help="repair.partPrice"
        value={line.price}
        onChange={(price) => onChange({ price })}
      />
      <IconButton icon={<Trash2 size={18} />} label="crud.delete" tone="text-payable" onClick={onRemove} />
    </div>
  </div>
)

interface ChipsProps {
  items: ItemRow[]
  /** The name of the part that the user is typing. */
  typedName: string
  onAdd: (part: RepairPart) => void
}

/** Buttons that add a part to the bill: the first items in stock or, while the user types a name, items with that name. */
function PartSuggestions({ items, typedName, onAdd }: ChipsProps) {
  const itemsInStock = items.filter((item) => availableQty(item) > 0)
  const suggestedItems = typedName.trim() ? searchItems(itemsInStock, typedName) : itemsInStock
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      <ChipButton
        text="counter.addPart"
        onClick={() => onAdd({ description: '', accessory_id: null, qty: 1, unit_price: 0 })}
      />
      <HelpButton term="repair.fromStock" size="sm" />
      {suggestedItems.slice(0, 8).map((item) => (
        <ChipButton
          key={item.id}
          icon={<Plus size={14} />}
          text={{ en: `${itemTitle(item)} (${availableQty(item)})` }}
          onClick={() => onAdd(partFromItem(item))}
        />
      ))}
    </div>
  )
}
