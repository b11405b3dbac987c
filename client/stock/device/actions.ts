import type { Device, DeviceHistoryEntry } from '../../../contract/stock/devices.ts'
import { isOnShelf, isOwnedByShop, isWrittenOff, takesImei } from '../../../contract/stock/values.ts'
import type { TextKey } from '../../texts/index.ts'
import {
  findPurchaseEvent,
  findSaleEvent,
  isSoldSincePurchase,
  isUntouchedOpeningStock,
  purchasePrice,
} from '../units/history.ts'

/** The sheets of the page. Each is opened by the action with the same name. */
export type DeviceSheetName =
  | 'loan'
  | 'faulty'
  | 'sticker'
  | 'price'
  | 'note'
  | 'edit'
  | 'fixCost'
  | 'fixImei'
  | 'lock'
  | 'retype'
  | 'removeOld'
  | 'writeOff'
  | 'turnedUp'
  | 'pta'

export interface DeviceSheetProps {
  unit: Device
  onClose: () => void
}

type StatusEvent = 'faulty_cleared' | 'repair_returned' | 'approval_returned'

export interface DeviceAction {
  key: keyof ReturnType<typeof allActions>
  label: TextKey
  run: () => void
}

interface PageContext {
  /** Empty until the history has loaded. */
  history: readonly DeviceHistoryEntry[]
  mayManage: boolean
  hasBranches: boolean
  navigateTo: (address: string) => void
  openSheet: (sheet: DeviceSheetName) => void
  postEvent: (event: StatusEvent) => void
}

/** Lists what this user can do with the unit now. All views of the page take their buttons from this list. */
export const listDeviceActions = (unit: Device, page: PageContext): DeviceAction[] =>
  Object.entries(allActions(unit, page)).flatMap(([key, { label, isAvailable, run }]) =>
    isAvailable ? { key: key as DeviceAction['key'], label, run } : [],
  )

export const findAction = (actions: DeviceAction[], key: DeviceAction['key']) =>
  actions.find((action) => action.key === key)

function allActions(
  unit: Device,
  { history, mayManage, hasBranches, navigateTo, openSheet, postEvent }: PageContext,
) {
  const { id, status, verification_status: idCheckStatus } = unit
  const action = (label: TextKey, isAvailable: unknown, run: () => void) => ({ label, isAvailable, run })
  const page = (address: string) => () => navigateTo(address)
  const sheet = (name: DeviceSheetName) => () => openSheet(name)
  const event = (type: StatusEvent) => () => postEvent(type)

  const inStock = status === 'in_stock'
  const onShelf = isOnShelf(status)
  const isUsed = unit.condition !== 'box_pack'
  const purchaseId = mayManage && findPurchaseEvent(history)?.document_id
  const unsoldPurchaseId = !isSoldSincePurchase(history) && purchaseId
  const saleId = mayManage && status === 'sold' && findSaleEvent(history)?.document_id
  const hasPrice = purchasePrice(history) !== null

  // `verify` stays available after the check, because the police may ask for its papers.
  // biome-ignore format: a table
  return {
    sell: action('stock.sell', onShelf && idCheckStatus !== 'flagged', page(`/sale/new?device=${id}`)),
    verify: action('stock.verify', idCheckStatus !== 'not_required' || isUsed, page(`/stock/${id}/verify`)),
    return: action('counter.returnJob', status === 'sold', page(`/return/new?device=${id}`)),
    loan: action('stock.loanOut', inStock, sheet('loan')),
    faulty: action('stock.markFaulty', inStock, sheet('faulty')),
    faultEdit: action('faulty.edit', status === 'faulty', sheet('faulty')),
    faultyCleared: action('stock.faultyCleared', status === 'faulty', event('faulty_cleared')),
    repair: action('stock.sendRepair', onShelf, page(`/repairs/new?device=${id}`)),
    repairBack: action('stock.repairReturned', status === 'in_repair', event('repair_returned')),
    approvalBack: action('stock.approvalReturned', status === 'with_customer_for_approval', event('approval_returned')),
    sticker: action('label.button', true, sheet('sticker')),
    price: action('stock.changePrice', true, sheet('price')),
    note: action('stock.addNote', true, sheet('note')),
    edit: action('crud.editDetails', true, sheet('edit')),
    changeSeller: action('purchase.fix.partyButton', purchaseId, page(`/purchases/${purchaseId}?change=1`)),
    changePaid: action('purchase.paidFix.button', purchaseId, page(`/purchases/${purchaseId}?paid=1`)),
    returnSeller: action('pret.button', purchaseId && onShelf, page(`/purchases/${purchaseId}?return=${id}`)),
    fixCost: action('purchase.costFix.button', unsoldPurchaseId && hasPrice && isOwnedByShop(status), sheet('fixCost')),
    changeBuyer: action('sale.fix.button', saleId, page(`/sales/${saleId}?change=1`)),
    balances: action('bal.short', mayManage, page(`/balances?q=${encodeURIComponent(unit.imei1)}`)),
    fixImei: action('stock.fixImei.button', mayManage && takesImei(unit), sheet('fixImei')),
    lock: action('devx.lock.button', isUsed, sheet('lock')),
    retype: action('devx.retype', mayManage && unit.category !== 'laptop', sheet('retype')),
    transfer: action('transfer.sendBranch', onShelf && mayManage && hasBranches, page(`/transfers/new?device=${id}`)),
    removeOld: action('crud.removeOldStock', mayManage && onShelf && isUntouchedOpeningStock(history), sheet('removeOld')),
    writeOff: action('stock.writeOff', mayManage && onShelf, sheet('writeOff')),
    turnedUp: action('stock.turnedUp', mayManage && isWrittenOff(unit), sheet('turnedUp')),
    deletePurchase: action('del.deletePurchase', unsoldPurchaseId && onShelf, page(`/purchases/${purchaseId}?delete=1`)),
    deleteSale: action('del.deleteSale', saleId, page(`/sales/${saleId}?delete=1`)),
  }
}

const mainActionKeys: DeviceAction['key'][] = ['sell', 'return', 'repairBack', 'approvalBack', 'turnedUp']

/** Finds the main action, such as "Sell" for a unit in stock. */
export const findMainAction = (actions: DeviceAction[]) =>
  actions.find(({ key }) => mainActionKeys.includes(key))

/** Whether an action deletes the unit. Each unit has at most one such action. */
export const isDeleteAction = ({ key }: DeviceAction) =>
  key === 'removeOld' || key === 'deletePurchase' || key === 'deleteSale'
