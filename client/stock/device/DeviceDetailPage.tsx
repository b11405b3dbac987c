import { useEffect, useRef, useState } from 'react'
import { useNavigate, useParams, useSearchParams } from 'react-router'
import type { Device } from '../../../contract/stock/devices.ts'
import { isOnShelf, takesImei } from '../../../contract/stock/values.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useDeviceQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { Alert, ErrorNote, LoadState, LoadStatePage, PageHeader } from '../../foundation/kit/index.ts'
import { useVisibilityFilter } from '../../foundation/visibility.ts'
import { useAddDeviceEvent } from '../reads.ts'
import { DeviceReservationPanel } from '../reservations/ReservationPanels.tsx'
import { StickerPreview } from '../stickers/StickerPreview.tsx'
import { findOpeningStockEvent, findPurchaseEvent, purchasePrice } from '../units/history.ts'
import { deviceTitle } from '../units/labels.ts'
import { ActionGrid, MainActionBar } from './ActionButtons.tsx'
import {
  type DeviceAction,
  type DeviceSheetName,
  findMainAction,
  isDeleting,
  listDeviceActions,
} from './actions.ts'
import { DeviceSheet } from './DeviceSheet.tsx'
import { DeviceSpecs } from './DeviceSpecs.tsx'
import { DeviceStyleSwitch, readDeviceStyle } from './DeviceStyleSwitch.tsx'
import { DeviceTableView } from './DeviceTableView.tsx'
import { LockedPhonePanel } from './LockedPhonePanel.tsx'
import { UnitMoneyPanel } from './money/UnitMoneyPanel.tsx'
import { OpenSheet } from './OpenSheet.tsx'

/** The page of one unit: everything that the shop knows about it, and everything that the user can do with it. */
export function DeviceDetailPage() {
  const { id } = useParams()
  const { data: d, error, refetch } = useDeviceQuery(id)
  // Request the history together with the unit, and not after it.
  useShopQuery(`/api/v1/devices/${id}/history`)
  if (!d) return <LoadStatePage title="stock.title" error={error} retry={refetch} />
  // The `key` closes all sheets when a scanned sticker leads from one unit to another.
  return <DevicePage key={d.id} d={d} />
}

const besideTheSheet: DeviceAction['key'][] = ['edit', 'price', 'sticker', 'loan', 'repair']

function DevicePage({ d }: { d: Device }) {
  const navigate = useNavigate()
  const mayManage = useIsOwnerOrManager()
  const hasBranches = useVisibilityFilter()({ needs: 'branches' })
  const history = useShopQuery(`/api/v1/devices/${d.id}/history`)
  const [query] = useSearchParams()
  const [style, setStyle] = useState(readDeviceStyle)
  const [sheet, setSheet] = useState<DeviceSheetName | null>(query.get('edit') === '1' ? 'edit' : null)
  const event = useAddDeviceEvent()

  const actionsThat = (go: (address: string) => void) =>
    listDeviceActions(d, {
      history: history.data ?? [],
      mayManage,
      hasBranches,
      go,
      open: setSheet,
      post: (type) => event.isPending || event.mutate({ id: d.id, type }),
    })
  const allActs = actionsThat(navigate)
  const main = findMainAction(allActs)
  const acts = allActs.filter((act) => act !== main)

  // Set if the user has tapped the delete button in the stock list. This page then starts to delete the unit.
  const wantsDelete = useRef(query.get('delete') === '1')
  const [cannotDelete, setCannotDelete] = useState(false)
  const past = history.data ?? []
  const isOldStock =
    mayManage && isOnShelf(d.status) && !findPurchaseEvent(past) && findOpeningStockEvent(past)
  useEffect(() => {
    if (!wantsDelete.current || !history.data || history.isFetching) return
    wantsDelete.current = false
    const deleting = actionsThat((address) => navigate(address, { replace: true })).find(isDeleting)
    if (deleting) deleting.run()
    else setCannotDelete(true)
  })

  // Reload the previews whenever anything about the unit changes, such as its price or colour.
  const version = JSON.stringify(d)
  const failures = (
    <>
      <ErrorNote error={event.error} />
      {!history.data && history.error && <LoadState error={history.error} retry={history.refetch} />}
    </>
  )
  return (
    <div className="space-y-4">
      <PageHeader title={{ en: deviceTitle(d) }} help="stock.detail" />
      {cannotDelete && <Alert text={isOldStock ? 'stock.changedOldStock' : 'del.phoneMovedOn'} />}
      <DeviceStyleSwitch value={style} onChange={setStyle} />
      {style === 'classic' ? (
        <>
          <DeviceTableView
            d={d}
            acts={acts}
            canSeeCost={mayManage}
            onPta={takesImei(d) ? () => setSheet('pta') : undefined}
            aside={<StickerPreview deviceId={d.id} version={version} onMore={() => setSheet('sticker')} />}
            extra={
              <>
                <DeviceReservationPanel deviceId={d.id} d={d} inStock={d.status === 'in_stock'} />
                <LockedPhonePanel d={d} canManage={mayManage} />
                {failures}
              </>
            }
          />
          <DeviceSpecs d={d} />
          <UnitMoneyPanel deviceId={d.id} />
        </>
      ) : (
        <DeviceSheet
          key={style}
          deviceId={d.id}
          format={style}
          name={`${d.brand_name}-${d.model_name}-${d.imei1.slice(-4)}`.replace(/\s+/g, '-')}
          version={version}
        >
          <ActionGrid acts={acts.filter(({ key }) => besideTheSheet.includes(key))} />
          {failures}
        </DeviceSheet>
      )}
      {main && <MainActionBar d={d} act={main} />}
      {sheet && (
        <OpenSheet
          name={sheet}
          d={d}
          purchasePrice={purchasePrice(history.data ?? [])}
          onClose={() => setSheet(null)}
        />
      )}
    </div>
  )
}
