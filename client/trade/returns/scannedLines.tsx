import { ScanLine } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { ChipButton, ErrorNote, Notice } from '../../foundation/kit/index.ts'
import { beep, lookupBarcode, useBarcodeScan } from '../../foundation/scan/index.ts'
import { shortTimeout } from '../sale/cart/useCart.ts'

interface Line {
  id: string
  device_id: string | null
  accessory_id: string | null
  imei1: string | null
}

type Missed = { code: string } | { error: unknown }

/** Calls `tick` with the id of each scanned line. The return must not be saved while `isLooking` is true. */
export function useLineScans(lines: Line[], tick: (id: string) => void, { isLocked = false } = {}) {
  const [missed, setMissed] = useState<Missed>()
  const [awaited, setAwaited] = useState(0)
  useBarcodeScan(
    async (code) => {
      // The return is being saved, so don't change its goods.
      if (isLocked) return beep('error')
      const before = missed
      setAwaited((count) => count + 1)
      const found = await findLine(lines, code).catch((error: unknown) => ({ error }))
      setAwaited((count) => count - 1)
      const line = found && 'id' in found ? found : undefined
      beep(line ? 'ok' : 'error')
      setMissed((now) =>
        line ? (now === before ? undefined : now) : found && 'error' in found ? found : { code },
      )
      if (line) tick(line.id)
    },
    { untyped: true },
  )
  return { missed, isLooking: awaited > 0 }
}

/** Adds a line to the selection. `null`: nothing was selected yet. */
export const addToSelection = (chosen: string[] | null, id: string) => [...new Set(chosen).add(id)]

async function findLine(lines: Line[], code: string): Promise<Line | undefined> {
  const known = lines.find(({ imei1 }) => imei1 === code)
  if (known) return known
  // Look the code up on the server, because it may be the phone's second IMEI or the shop's own barcode.
  const { device, item } = await lookupBarcode(code, shortTimeout)
  return lines.find(
    (line) => (device && line.device_id === device.id) || (item && line.accessory_id === item.id),
  )
}

export function MissedScanNote({ missed }: { missed: Missed | undefined }) {
  const note = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each miss comes into sight, however long the bill is
  useEffect(() => void note.current?.scrollIntoView({ block: 'center' }), [missed])
  if (!missed) return null
  return (
    <div ref={note} role="alert">
      {'error' in missed ? (
        <ErrorNote error={missed.error} />
      ) : (
        <Notice tone="payable" icon={<ScanLine size={20} />} title="ret.notOnBill">
          <span className="number break-words">{missed.code}</span>
        </Notice>
      )}
    </div>
  )
}

interface TickAllProps {
  lines: { id: string }[]
  ticked: string[]
  onChange: (ticked: string[]) => void
}

/** Selects or deselects all lines at once, and shows how many are selected. */
export const SelectAllLines = ({ lines, ticked, onChange }: TickAllProps) =>
  lines.length > 1 && (
    <div className="flex items-center justify-end gap-2">
      <span className="number text-sm text-muted">{`${ticked.length} / ${lines.length}`}</span>
      <ChipButton
        text={ticked.length ? 'ret.untickAll' : 'label.selectAll'}
        onClick={() => onChange(ticked.length ? [] : lines.map(({ id }) => id))}
      />
    </div>
  )
