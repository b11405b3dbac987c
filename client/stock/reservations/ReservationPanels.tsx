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
  DotSeparated,
  ErrorNote,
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
  unit,
  inStock,
}: {
  deviceId: string
  unit: Device
  inStock: boolean
}) {
  const releaseUnit = useShopMutation('POST', () => `/api/v1/devices/${deviceId}/release`)
  if (!unit.reserved_party_id)
    return inStock && <ReserveButton path={`/api/v1/devices/${deviceId}/reserve`} />
  return (
    <Notice title="reserve.heldFor" icon={<Bookmark size={20} />} help="reserve.page">
      <ReservationDetails
        customerName={unit.reserved_party_name ?? ''}
        until={unit.reserved_until}
        note={unit.reserved_note}
        isReleasing={releaseUnit.isPending}
        onRelease={() => releaseUnit.mutate({})}
      />
      <ErrorNote error={releaseUnit.error} />
    </Notice>
  )
}

/** Shows for whom pieces of an item are reserved, and how many are free. */
export function ItemReservationsPanel({ itemId, qty }: { itemId: string; qty: number }) {
  const { pick, cls } = useUiLanguage()
  const { data, error, refetch } = useShopQuery(`/api/v1/accessories/${itemId}/reservations`)
  const releasePieces = useShopMutation(
    'POST',
    (id: string) => `/api/v1/accessories/reservations/${id}/release`,
    {
      body: () => ({}),
    },
  )
  if (!data && error) return <LoadState error={error} retry={refetch} />
  const openReservations = data?.filter(({ status }) => status === 'open') ?? []
  const reservedQty = sumOf(openReservations, ({ left }) => left)
  const freeQty = Math.max(0, qty - reservedQty)
  return (
    <>
      {openReservations.length > 0 && (
        <Card
          title="reserve.itemHeld"
          icon={<Bookmark size={20} />}
          tone="gold"
          right={
            <span className="number font-bold">{`${formatNumber(reservedQty)} / ${formatNumber(qty)}`}</span>
          }
        >
          {openReservations.map(({ id, party_name, left, until, note }) => (
            <ReservationDetails
              key={id}
              customerName={party_name}
              pieceCount={left}
              until={until}
              note={note}
              isReleasing={releasePieces.isPending}
              onRelease={() => releasePieces.mutate(id)}
            />
          ))}
          <p className={`font-semibold text-muted ${cls('sm')}`}>
            {fillIn(pick('reserve.free'), { n: freeQty })}
          </p>
        </Card>
      )}
      <ErrorNote error={releasePieces.error} />
      <ReserveButton path={`/api/v1/accessories/${itemId}/reserve`} withQty freeQty={freeQty} />
    </>
  )
}

interface ReservationDetailsProps {
  customerName: string
  pieceCount?: number
  until: string | null
  note: string | null
  isReleasing: boolean
  onRelease: () => void
}

function ReservationDetails({
  customerName,
  pieceCount,
  until,
  note,
  isReleasing,
  onRelease,
}: ReservationDetailsProps) {
  const { pick, cls } = useUiLanguage()
  return (
    <div className="flex items-center gap-3">
      <div className="min-w-0 flex-1 break-words">
        <p className={`font-bold text-ink ${cls('md')}`}>
          <DotSeparated>
            {customerName}
            {pieceCount}
          </DotSeparated>
        </p>
        <p className={`text-muted ${cls('sm')}`}>
          <DotSeparated>
            {until && (
              <>
                {pick('reserve.until')}: <span className="number">{formatDate(until)}</span>
              </>
            )}
            {note}
          </DotSeparated>
        </p>
      </div>
      <ChipButton text="reserve.release" disabled={isReleasing} onClick={onRelease} />
    </div>
  )
}

interface ReserveProps extends Pick<ComponentProps<typeof ReserveDialog>, 'withQty' | 'freeQty'> {
  path: `/api/v1/${'devices' | 'accessories'}/${string}/reserve`
}

function ReserveButton({ path, ...qtyProps }: ReserveProps) {
  const [isOpen, setOpen] = useState(false)
  return (
    <WithHelp help="reserve.page">
      <Button
        type="button"
        full
        variant="secondary"
        size="md"
        icon={<Bookmark size={20} />}
        text="reserve.button"
        disabled={qtyProps.freeQty === 0}
        onClick={() => setOpen(true)}
      />
      <ReserveDialog
        {...qtyProps}
        open={isOpen}
        onClose={() => setOpen(false)}
        onSave={async (reservation, entry) => {
          await postEntry(entry, path, reservation)
          await waitForRefresh()
        }}
      />
    </WithHelp>
  )
}
