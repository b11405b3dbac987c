import { Bookmark } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { sumOf } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { postEntry } from '../../foundation/connection/entries.ts'
import { useShopQuery, waitForRefresh } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatDate, formatNumber } from '../../foundation/format/index.ts'
import {
  Button,
  Card,
  ChipButton,
  ErrorNote,
  Facts,
  LoadState,
  Notice,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { ReserveDialog } from './ReserveDialog.tsx'

/** Shows for whom a unit is reserved, or a button to reserve it. */
export function DeviceReservationPanel({
  deviceId,
  d,
  inStock,
}: {
  deviceId: string
  d: Device
  inStock: boolean
}) {
  const release = useShopMutation('POST', () => `/api/v1/devices/${deviceId}/release`)
  if (!d.reserved_party_id) return inStock && <ReserveButton path={`/api/v1/devices/${deviceId}/reserve`} />
  return (
    <Notice title="reserve.heldFor" icon={<Bookmark size={20} />} help="reserve.page">
      <Hold
        who={d.reserved_party_name ?? ''}
        until={d.reserved_until}
        note={d.reserved_note}
        busy={release.isPending}
        onRelease={() => release.mutate({})}
      />
      <ErrorNote error={release.error} />
    </Notice>
  )
}

/** Shows for whom pieces of an item are reserved, and how many are free. */
export function ItemReservationsPanel({ itemId, qty }: { itemId: string; qty: number }) {
  const { pick, cls } = useUiLanguage()
  const { data, error, refetch } = useShopQuery(`/api/v1/accessories/${itemId}/reservations`)
  const release = useShopMutation('POST', (id: string) => `/api/v1/accessories/reservations/${id}/release`, {
    body: () => ({}),
  })
  if (!data && error) return <LoadState error={error} retry={refetch} />
  const holds = data?.filter(({ status }) => status === 'open') ?? []
  const held = sumOf(holds, ({ left }) => left)
  const free = Math.max(0, qty - held)
  return (
    <>
      {holds.length > 0 && (
        <Card
          title="reserve.itemHeld"
          icon={<Bookmark size={20} />}
          tone="gold"
          right={<span className="number font-bold">{`${formatNumber(held)} / ${formatNumber(qty)}`}</span>}
        >
          {holds.map(({ id, party_name, left, until, note }) => (
            <Hold
              key={id}
              who={party_name}
              pieces={left}
              until={until}
              note={note}
              busy={release.isPending}
              onRelease={() => release.mutate(id)}
            />
          ))}
          <p className={`font-semibold text-muted ${cls('sm')}`}>
            {fillIn(pick('reserve.free'), { n: free })}
          </p>
        </Card>
      )}
      <ErrorNote error={release.error} />
      <ReserveButton path={`/api/v1/accessories/${itemId}/reserve`} withQty max={free} />
    </>
  )
}

interface HoldProps {
  who: string
  pieces?: number
  until: string | null
  note: string | null
  busy: boolean
  onRelease: () => void
}

function Hold({ who, pieces, until, note, busy, onRelease }: HoldProps) {
  const { pick, cls } = useUiLanguage()
  return (
    <div className="flex items-center gap-3">
      <div className="min-w-0 flex-1 break-words">
        <p className={`font-bold text-ink ${cls('md')}`}>
          <Facts>
            {who}
            {pieces}
          </Facts>
        </p>
        <p className={`text-muted ${cls('sm')}`}>
          <Facts>
            {until && (
              <>
                {pick('reserve.until')}: <span className="number">{formatDate(until)}</span>
              </>
            )}
            {note}
          </Facts>
        </p>
      </div>
      <ChipButton text="reserve.release" disabled={busy} onClick={onRelease} />
    </div>
  )
}

interface ReserveProps extends Pick<ComponentProps<typeof ReserveDialog>, 'withQty' | 'max'> {
  path: `/api/v1/${'devices' | 'accessories'}/${string}/reserve`
}

function ReserveButton({ path, ...pieces }: ReserveProps) {
  const [open, setOpen] = useState(false)
  return (
    <WithHelp help="reserve.page">
      <Button
        type="button"
        full
        variant="secondary"
        size="md"
        icon={<Bookmark size={20} />}
        text="reserve.button"
        disabled={pieces.max === 0}
        onClick={() => setOpen(true)}
      />
      <ReserveDialog
        {...pieces}
        open={open}
        onClose={() => setOpen(false)}
        onSave={async (reservation, entry) => {
          await postEntry(entry, path, reservation)
          await waitForRefresh()
        }}
      />
    </WithHelp>
  )
}
