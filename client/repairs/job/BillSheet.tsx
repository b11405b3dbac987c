import { Check, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { sumOf } from '../../../contract/money.ts'
import type { RepairJob, RepairPart } from '../../../contract/repairs/jobs.ts'
import { stageOf } from '../../../contract/repairs/values.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  Button,
  ChipButton,
  ErrorNote,
  Figure,
  Form,
  HelpButton,
  IconButton,
  LoadState,
  NumberField,
  TextField,
} from '../../foundation/kit/index.ts'

const lineOf = ({ description, accessory_id, qty, unit_price }: RepairPart) => ({
  key: newUuid(),
  description,
  accessory_id,
  qty: String(qty),
  price: unit_price ? String(unit_price) : '',
})
type Line = ReturnType<typeof lineOf>

const partOf = ({ description, accessory_id, qty, price }: Line): RepairPart => ({
  description: description.trim(),
  accessory_id,
  qty: Number(qty) || 1,
  unit_price: Number(price),
})

interface Props {
  job: RepairJob
  onClose: () => void
  onSaved: () => void
}

/** Parts and work charge. For a phone on the bench it also says "it is fixed". */
export function BillSheet({ job, onClose, onSaved }: Props) {
  const [lines, setLines] = useState(() => job.parts.map(lineOf))
  const [labour, setLabour] = useState(job.labour ? String(job.labour) : '')
  const saveParts = useShopMutation('PUT', () => `/api/v1/repairs/${job.id}/parts`)
  const saveLabour = useShopMutation('PATCH', () => `/api/v1/repairs/${job.id}`)
  const saveStatus = useShopMutation('POST', () => `/api/v1/repairs/${job.id}/status`)
  const writes = [saveParts, saveLabour, saveStatus]
  const isBusy = writes.some((write) => write.isPending)
  const isOnBench = stageOf(job.status) !== 'ready'
  // A line without a name is not saved, so it must not count in the total either.
  const parts = lines.map(partOf).filter((part) => part.description)

  async function save(isFixed: boolean) {
    if (isBusy) return
    for (const write of writes) write.reset()
    try {
      await saveParts.mutateAsync(parts)
      await saveLabour.mutateAsync({ labour: Number(labour) })
      if (isFixed) await saveStatus.mutateAsync({ status: 'repaired' })
      onSaved()
    } catch {
      // The write that failed keeps its error, and the sheet shows it.
    }
  }
  return (
    <BottomSheet open onClose={onClose} title="counter.billTitle">
      <Form onSubmit={() => save(false)}>
        {lines.map((line) => (
          <PartLine
            key={line.key}
            line={line}
            onChange={(changes) =>
              setLines(lines.map((one) => (one === line ? { ...one, ...changes } : one)))
            }
            onRemove={() => setLines(lines.filter((one) => one !== line))}
          />
        ))}
        <PartChips onAdd={(part) => setLines([...lines, lineOf(part)])} />
        <AmountField label="counter.labourCharge" help="repair.labour" value={labour} onChange={setLabour} />
        <Figure
          main
          label="common.total"
          help="repair.total"
          value={formatMoney(sumOf(parts, (part) => part.qty * part.unit_price) + Number(labour))}
        />
        <ErrorNote error={writes.find((write) => write.error)?.error} />
        {isOnBench && (
          <Button
            type="button"
            full
            icon={<Check size={20} />}
            text="counter.markReady"
            loading={isBusy}
            onClick={() => save(true)}
          />
        )}
        <Button
          type="submit"
          full
          variant={isOnBench ? 'secondary' : 'primary'}
          text="common.save"
          loading={isBusy}
        />
      </Form>
    </BottomSheet>
  )
}

interface LineProps {
  line: Line
  onChange: (changes: Partial<Line>) => void
  onRemove: () => void
}

const PartLine = ({ line, onChange, onRemove }: LineProps) => (
  <div className="card space-y-2 p-3">
    <TextField
      label="counter.partName"
      help="repair.part"
      maxLength={200}
      value={line.description}
      onChange={(description) => onChange({ description })}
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

/** A line to type, and the first items that are in stock. */
function PartChips({ onAdd }: { onAdd: (part: RepairPart) => void }) {
  const { data: items = [], error, refetch } = useShopQuery('/api/v1/accessories')
  return (
    <>
      <div className="flex flex-wrap items-center gap-1.5">
        <ChipButton
          text="counter.addPart"
          onClick={() => onAdd({ description: '', accessory_id: null, qty: 1, unit_price: 0 })}
        />
        <HelpButton term="repair.fromStock" size="sm" />
        {items
          .filter(({ qty }) => qty > 0)
          .slice(0, 8)
          .map(({ id, name, variant, qty, price }) => {
            const description = [name, variant].filter(Boolean).join(' · ')
            return (
              <ChipButton
                key={id}
                icon={<Plus size={14} />}
                text={{ en: `${description} (${qty})` }}
                onClick={() => onAdd({ description, accessory_id: id, qty: 1, unit_price: price })}
              />
            )
          })}
      </div>
      {error && <LoadState error={error} retry={refetch} />}
    </>
  )
}
