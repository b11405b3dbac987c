import { Check, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { ItemRow } from '../../../contract/accessories/items.ts'
import { remainingRupees, sumOf } from '../../../contract/money.ts'
import type { RepairJob, RepairPart } from '../../../contract/repairs/jobs.ts'
import { stageOf } from '../../../contract/repairs/values.ts'
import { availableQty, matchesCode, searchItems } from '../../accessories/record.ts'
import { useIsMounted } from '../../foundation/connection/entries.ts'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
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
  MarkSheetTouched,
  Notice,
  NumberField,
  TextField,
} from '../../foundation/kit/index.ts'
import { beep, useBarcodeScan } from '../../foundation/scan/index.ts'
import { NoCost } from './BillCard.tsx'
import { type Line, lineOf, linkToItem, mergeParts, partOf, partOfItem, titleOf } from './billLines.ts'

interface Props {
  job: RepairJob
  onClose: () => void
  onSaved: () => void
}

/** Edits the parts and the work charge of a repair. If the phone isn't ready yet, the user can also mark it as fixed here. */
export function BillSheet({ job, onClose, onSaved }: Props) {
  const { data: items = [], error, refetch } = useShopQuery('/api/v1/accessories')
  /** The repair as the user has seen it. The server refuses the bill if somebody else has changed the repair since. */
  const [seen, setSeen] = useState(job)
  const [hasChanged, setHasChanged] = useState(false)
  const [first] = useState(() => seen.parts.map(lineOf))
  const [lines, setLines] = useState(first)
  /** The `key` of the row whose name the user is typing. Items with a similar name are suggested for it. */
  const [typingIn, setTypingIn] = useState<string>()
  const [typedLabour, setLabour] = useState<string>()
  const isMounted = useIsMounted()
  const bill = useShopMutation('PATCH', () => `/api/v1/repairs/${job.id}`)
  const isOnBench = stageOf(seen.status) !== 'ready'
  const parts = lines.map(partOf).filter(({ description, unit_price }) => description || unit_price)
  const isNameless = parts.some(({ description }) => !description)
  const labour = typedLabour ?? labourOf(seen, parts)

  const change = (line: Line, changes: Partial<Line>) =>
    setLines(lines.map((one) => (one === line ? { ...one, ...changes } : one)))
  function rename(line: Line, description: string) {
    setTypingIn(line.key)
    change(line, linkToItem(line, description, items))
  }
  const typing = lines.find(({ key, accessory_id }) => key === typingIn && !accessory_id)
  function add(part: RepairPart) {
    const typed = lines.find(({ key }) => key === typingIn)
    // The user has typed the complete name of this item, so his row already contains it. Don't add a second row.
    if (typed?.accessory_id && typed.accessory_id === part.accessory_id) return setTypingIn(undefined)
    const line = lineOf(part)
    setTypingIn(part.accessory_id ? undefined : line.key)
    if (!typing || !part.accessory_id) return setLines([...lines, line])
    const { qty, price } = typing
    setLines(lines.map((one) => (one === typing ? { ...line, qty, price: price || line.price } : one)))
  }

  /** Adds one piece of a scanned item. */
  function addScanned(item: ItemRow) {
    setTypingIn(undefined)
    setLines((lines) => {
      const there = lines.find(({ accessory_id }) => accessory_id === item.id)
      if (!there) return [...lines, lineOf(partOfItem(item))]
      return lines.map((line) =>
        line === there ? { ...line, qty: String((Number(line.qty) || 1) + 1) } : line,
      )
    })
  }

  const save = (isFixed: boolean) =>
    bill.isPending ||
    bill.mutate(
      {
        ...{ parts, parts_token: seen.parts_token, labour: Number(labour), labour_before: seen.labour },
        ...(isFixed && { status: 'repaired' }),
      },
      { onSuccess: onSaved, onError: (error) => isPreviewStale(error) && showChanged().catch(() => {}) },
    )
  /** Somebody else has changed the bill. Merge both versions, and let the user check the new total before he saves. */
  async function showChanged() {
    const now = await apiGet(`/api/v1/repairs/${job.id}`)
    if (!isMounted.current) return
    setLines(mergeParts(parts, seen.parts, now.parts).map(lineOf))
    setSeen(now)
    setHasChanged(true)
    bill.reset()
  }
  return (
    <BottomSheet open onClose={onClose} title="counter.billTitle">
      <Form onSubmit={() => save(false)}>
        {hasChanged && <Notice title="sedit.changed" />}
        <MarkSheetTouched when={lines !== first} />
        {lines.map((line) => (
          <PartLine
            key={line.key}
            line={line}
            onChange={(changes) => change(line, changes)}
            onRename={(name) => rename(line, name)}
            onRemove={() => setLines(lines.filter((one) => one !== line))}
          />
        ))}
        <PartChips phone={job.device_desc} items={items} typed={typing?.description ?? ''} onAdd={add} />
        <PartScans items={items} isLocked={bill.isPending} onScan={addScanned} />
        {error && <LoadState error={error} retry={refetch} />}
        <AmountField label="counter.labourCharge" help="repair.labour" value={labour} onChange={setLabour} />
        <Figure
          main
          label="common.total"
          help="repair.total"
          value={formatMoney(costOf(parts) + Number(labour))}
        />
        <NoCost of={{ ...job, parts, labour: Number(labour) }} />
        <ErrorNote error={bill.error} />
        <BottomBar>
          <Button
            type="submit"
            className="flex-1 px-2!"
            variant={isOnBench ? 'secondary' : 'primary'}
            text="common.save"
            missing={isNameless ? 'counter.partName' : undefined}
            loading={bill.isPending}
          />
          {isOnBench && (
            <Button
              type="button"
              className="flex-1 px-2!"
              icon={<Check size={20} />}
              text="counter.markReady"
              missing={isNameless ? 'counter.partName' : undefined}
              loading={bill.isPending}
              onClick={() => save(true)}
            />
          )}
        </BottomBar>
      </Form>
    </BottomSheet>
  )
}

const costOf = (parts: RepairPart[]) => sumOf(parts, (part) => part.qty * part.unit_price)

/** Returns the work charge. For the first bill, this is the estimate minus the parts, so that the total equals the estimate. */
function labourOf({ total, estimate, party_id, labour }: RepairJob, parts: RepairPart[]) {
  const agreed = total === 0 && party_id ? remainingRupees(estimate, costOf(parts)) : labour
  return agreed ? String(agreed) : ''
}

interface LineProps {
  line: Line
  onChange: (changes: Partial<Line>) => void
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

interface ScansProps {
  items: ItemRow[]
  isLocked: boolean
  onScan: (item: ItemRow) => void
}

/**
 * Adds scanned items to the bill. This is a component of its own, because only components inside the open sheet receive scans.
 */
function PartScans({ items, isLocked, onScan }: ScansProps) {
  useBarcodeScan(
    (code) => {
      const item = isLocked ? undefined : items.find(matchesCode(code))
      beep(item ? 'ok' : 'error')
      if (item) onScan(item)
    },
    { untyped: true },
  )
  return null
}

interface ChipsProps {
  phone: string
  items: ItemRow[]
  /** The name of the part that the user is typing. */
  typed: string
  onAdd: (part: RepairPart) => void
}

/**
 * Buttons that add a part to the bill: the parts that this phone usually needs or, while the user types a name, items with that
 * name.
 */
function PartChips({ phone, items, typed, onAdd }: ChipsProps) {
  const { data: usual = [] } = useShopQuery(`/api/v1/accessories${queryString({ for_repair: phone })}`)
  const onHand = items.filter((item) => availableQty(item) > 0)
  const offered = typed.trim() ? searchItems(onHand, typed) : usual
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      <ChipButton
        text="counter.addPart"
        onClick={() => onAdd({ description: '', accessory_id: null, qty: 1, unit_price: 0 })}
      />
      <HelpButton term="repair.fromStock" size="sm" />
      {offered.slice(0, 8).map((item) => (
        <ChipButton
          key={item.id}
          icon={<Plus size={14} />}
          text={{ en: `${titleOf(item)} (${availableQty(item)})` }}
          onClick={() => onAdd(partOfItem(item))}
        />
      ))}
    </div>
  )
}
