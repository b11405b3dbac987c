/*
 * Loads one unit by the id in the address and shows it in one of two layouts: a table with sticker
 * preview, specs and money, or a printable sheet in the chosen format. Both layouts draw their
 * buttons from one list of actions, rebuilt on each render from the unit, its history and the
 * user's rights. An action can open a sheet, go to another page or post an event. The open sheet
 * is held as a name in the page's state. The address can also start work on arrival: `edit=1`
 * opens the edit sheet, and `delete=1` runs the delete action once the history is up to date.
 */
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
import { findOpeningStockEvent, findPurchaseEvent, findPurchasePrice } from '../units/history.ts'
import { deviceTitle } from '../units/labels.ts'
import { ActionGrid } from './ActionButtons.tsx'
import { type DeviceAction, type DeviceSheetName, isDeleteAction, listDeviceActions } from './actions.ts'
import { DeviceActionSheet } from './DeviceActionSheet.tsx'
import { DeviceSheet } from './DevicePrintout.tsx'
import { DeviceSpecs } from './DeviceSpecs.tsx'
import { DeviceTableView } from './DeviceTableView.tsx'
import { LockedPhonePanel } from './LockedPhonePanel.tsx'
import { UnitMoneyPanel } from './money/UnitMoneyPanel.tsx'
import { readUnitView, UnitViewSwitch } from './UnitViewSwitch.tsx'

/** The page of one unit: everything that the shop knows about it, and everything that the user can do with it. */
export function DeviceDetailPage() {
  const { id } = useParams()
  const { data: unit, error, refetch } = useDeviceQuery(id)
  // Request the history together with the unit, and not after it.
  useShopQuery(`/api/v1/devices/${id}/history`)
  // Tests the unit and not the error, so a unit that is already loaded stays on screen when a
  // later reload fails.
  if (!unit) return <LoadStatePage title="stock.title" error={error} retry={refetch} />
  // The `key` closes all sheets when a scanned sticker leads from one unit to another.
  return <DevicePage key={unit.id} unit={unit} />
}

/**
 * The sheet layout has no table rows to carry buttons, so it passes this shorter choice of keys to
 * its grid. The classic layout passes the whole list of actions to its table.
 */
const actionKeysBesidePrintout: DeviceAction['key'][] = [
  'sell',
  'return',
  'loan',
  'repair',
  'sticker',
  'price',
  'edit',
]

function DevicePage({ unit }: { unit: Device }) {
  const navigate = useNavigate()
  const mayManage = useIsOwnerOrManager()
  const hasBranches = useVisibilityFilter()({ needs: 'branches' })
  const historyQuery = useShopQuery(`/api/v1/devices/${unit.id}/history`)
  const [searchParams] = useSearchParams()
  const [viewStyle, setViewStyle] = useState(readUnitView)
  // The address is read only when the component mounts. After that the sheet follows the state
  // alone, so closing it does not depend on the address.
  const [sheet, setSheet] = useState<DeviceSheetName | null>(searchParams.get('edit') === '1' ? 'edit' : null)
  const eventMutation = useAddDeviceEvent()

  // Takes the navigation function as a parameter because the two callers differ: buttons add an
  // entry to the browser history, while the automatic delete replaces the current one.
  const listActions = (navigateTo: (path: string) => void) =>
    listDeviceActions(unit, {
      history: historyQuery.data ?? [],
      mayManage,
      hasBranches,
      navigateTo,
      openSheet: setSheet,
      // While an event is still being sent, `isPending` ends the expression early, so a double tap
      // posts one event and not two.
      postEvent: (type) => eventMutation.isPending || eventMutation.mutate({ id: unit.id, type }),
    })
  const actions = listActions(navigate)

  // Set if the user has tapped the delete button in the stock list. This page then starts to delete the unit.
  const wantsDelete = useRef(searchParams.get('delete') === '1')
  // Becomes true if the address asked for a delete but the list has no delete action for this unit
  // and user. The page then explains this in an alert.
  const [cannotDelete, setCannotDelete] = useState(false)
  const loadedHistory = historyQuery.data ?? []
  // Used only to choose the text of that alert. For example, a manager who opens an on-shelf unit
  // with an opening stock event and no purchase event gets `stock.changedOldStock`; with a
  // purchase event it is `del.phoneNoDelete`. The value may be the event itself, so use it only as
  // a condition.
  const isOldStock =
    mayManage &&
    isOnShelf(unit.status) &&
    !findPurchaseEvent(loadedHistory) &&
    findOpeningStockEvent(loadedHistory)
  // Has no dependency list on purpose of the logic below: it runs after every render, so
  // `listActions` always sees the current history. The ref, and not a list of dependencies, makes
  // sure that the delete starts only once.
  useEffect(() => {
    // History that is present may still be an older copy during a reload. The list of actions is
    // built from it, so wait until the fetch has ended before deciding whether a delete is
    // offered.
    if (!wantsDelete.current || !historyQuery.data || historyQuery.isFetching) return
    // Cleared before the action runs, because `run` or `setCannotDelete` can cause another render,
    // and this effect would then start the delete again.
    wantsDelete.current = false
    // With `replace`, a page that the action goes to takes the place of the `delete=1` address, so
    // the Back button does not return there and start the delete again.
    const deleteAction = listActions((path) => navigate(path, { replace: true })).find(isDeleteAction)
    if (deleteAction) deleteAction.run()
    else setCannotDelete(true)
  })

  // Reload the previews whenever anything about the unit changes, such as its price or colour.
  const unitVersion = JSON.stringify(unit)
  // Built once because both layouts show it, each in its own place. A failed history request is
  // reported only while there is no history at all; an error during a later reload does not hide
  // or replace what is loaded.
  const errorNotes = (
    <>
      <ErrorNote error={eventMutation.error} />
      {!historyQuery.data && historyQuery.error && (
        <LoadState error={historyQuery.error} retry={historyQuery.refetch} />
      )}
    </>
  )
  return (
    <div className="space-y-4">
      <PageHeader title={{ en: deviceTitle(unit) }} help="stock.detail" />
      {cannotDelete && <Alert text={isOldStock ? 'stock.changedOldStock' : 'del.phoneNoDelete'} />}
      <UnitViewSwitch value={viewStyle} onChange={setViewStyle} />
      {viewStyle === 'classic' ? (
        <>
          <DeviceTableView
            unit={unit}
            actions={actions}
            canSeeCost={mayManage}
            onOpenPta={takesImei(unit) ? () => setSheet('pta') : undefined}
            besideTable={
              <StickerPreview
                deviceId={unit.id}
                version={unitVersion}
                onOpenDialog={() => setSheet('sticker')}
              />
            }
            belowActions={
              <>
                <DeviceReservationPanel deviceId={unit.id} unit={unit} inStock={unit.status === 'in_stock'} />
                <LockedPhonePanel unit={unit} canManage={mayManage} />
                {errorNotes}
              </>
            }
          />
          <DeviceSpecs unit={unit} />
          <UnitMoneyPanel deviceId={unit.id} />
        </>
      ) : (
        <DeviceSheet
          key={viewStyle}
          deviceId={unit.id}
          format={viewStyle}
          fileName={`${unit.brand_name}-${unit.model_name}-${unit.imei1.slice(-4)}`.replace(/\s+/g, '-')}
          version={unitVersion}
        >
          <ActionGrid actions={actions} keys={actionKeysBesidePrintout} />
          {errorNotes}
        </DeviceSheet>
      )}
      {sheet && (
        <DeviceActionSheet
          sheetName={sheet}
          unit={unit}
          purchasePrice={findPurchasePrice(historyQuery.data ?? [])}
          onClose={() => setSheet(null)}
        />
      )}
    </div>
  )
}
