/*
 * Works out which actions a unit offers, based on its status, its history and what the user may
 * do. One table holds every action with its label, its condition and what it runs, and the list
 * given to the views contains only the entries whose condition holds. Running an action does one
 * of three things: it goes to another page, opens a sheet, or posts a status event at once. The
 * page supplies those three as functions, so this code has no React in it.
 */
import type { Device, DeviceHistoryEntry } from '../../../contract/stock/devices.ts'
import { isOnShelf, isOwnedByShop, isWrittenOff, takesImei } from '../../../contract/stock/values.ts'
import type { TextKey } from '../../texts/index.ts'
import {
  findPurchaseEvent,
  findPurchasePrice,
  findSaleEvent,
  isUntouchedOpeningStock,
  wasSoldSincePurchase,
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

/**
 * The events that are posted directly from a button, without a sheet in between.
 */
type StatusEvent = 'faulty_cleared' | 'repair_returned' | 'approval_returned'

export interface DeviceAction {
  /**
   * Derived from the table in `buildActionsByKey`, so a new entry there is a valid key at once,
   * and removing one gives a type error wherever its key is still written out.
   */
  key: keyof ReturnType<typeof buildActionsByKey>
  label: TextKey
  run: () => void
}

interface DeviceActionContext {
  /** Empty until the history has loaded. */
  history: readonly DeviceHistoryEntry[]
  mayManage: boolean
  hasBranches: boolean
  navigateTo: (path: string) => void
  openSheet: (sheet: DeviceSheetName) => void
  postEvent: (event: StatusEvent) => void
}

/** Lists what this user can do with the unit now. All views of the page take their buttons from this list. */
export const listDeviceActions = (unit: Device, context: DeviceActionContext): DeviceAction[] =>
  Object.entries(buildActionsByKey(unit, context)).flatMap(([key, { label, isAvailable, run }]) =>
    isAvailable ? { key: key as DeviceAction['key'], label, run } : [],
  )

/**
 * Returns undefined if the action isn't possible now. Views use that to leave the button out.
 */
export const findAction = (actions: DeviceAction[], key: DeviceAction['key']) =>
  actions.find((action) => action.key === key)

/**
 * The order of the entries is the order of the list, because `Object.entries` keeps the order in
 * which text keys were added. As an example, a unit with the status 'faulty' gets `faultEdit` and
 * `faultyCleared`, while `loan` and `faulty` are dropped because they need 'in_stock'.
 */
function buildActionsByKey(
  unit: Device,
  { history, mayManage, hasBranches, navigateTo, openSheet, postEvent }: DeviceActionContext,
) {
  const { id, status, verification_status: idCheckStatus } = unit
  // The condition can be any value, because several entries pass the id of a document. Only
  // whether it is truthy counts.
  const createAction = (label: TextKey, isAvailable: unknown, run: () => void) => ({
    label,
    isAvailable,
    run,
  })
  const pageOpener = (path: string) => () => navigateTo(path)
  const sheetOpener = (name: DeviceSheetName) => () => openSheet(name)
  const eventPoster = (type: StatusEvent) => () => postEvent(type)

  // Two separate conditions: lending and marking as faulty need exactly 'in_stock', while selling,
  // repairing, transferring and writing off accept every status that `isOnShelf` accepts.
  const isInStock = status === 'in_stock'
  const isUnitOnShelf = isOnShelf(status)
  const isUsed = unit.condition !== 'box_pack'
  // False for a user who may not manage, and undefined while the history is empty or has no
  // purchase with a document. The paths below are then built with that value in them, but they are
  // never opened, because `listDeviceActions` drops those entries.
  const purchaseId = mayManage && findPurchaseEvent(history)?.document_id
  // Stricter than `purchaseId`: correcting the cost and deleting the purchase are offered only if
  // the unit hasn't been sold since. Changing the seller or the amount paid uses `purchaseId`
  // alone and stays possible after a sale.
  const unsoldPurchaseId = !wasSoldSincePurchase(history) && purchaseId
  // Requires the status 'sold' as well, so an earlier sale in the history of a unit that has come
  // back doesn't offer to change the buyer or delete the sale.
  const saleId = mayManage && status === 'sold' && findSaleEvent(history)?.document_id
  // Compared with null, so that a purchase price of 0 still counts as a price that can be
  // corrected.
  const hasPurchasePrice = findPurchasePrice(history) !== null

  // `verify` stays available after the check, because the police may ask for its papers.
  // biome-ignore format: a table
  return {
    sell: createAction('stock.sell', isUnitOnShelf && idCheckStatus !== 'flagged', pageOpener(`/sale/new?device=${id}`)),
    verify: createAction('stock.verify', idCheckStatus === 'pending' || idCheckStatus === 'flagged' || isUsed, pageOpener(`/stock/${id}/verify`)),
    return: createAction('counter.returnJob', status === 'sold', pageOpener(`/return/new?device=${id}`)),
    loan: createAction('stock.loanOut', isInStock, sheetOpener('loan')),
    faulty: createAction('stock.markFaulty', isInStock, sheetOpener('faulty')),
    faultEdit: createAction('faulty.edit', status === 'faulty', sheetOpener('faulty')),
    faultyCleared: createAction('stock.faultyCleared', status === 'faulty', eventPoster('faulty_cleared')),
    repair: createAction('stock.sendRepair', isUnitOnShelf, pageOpener(`/repairs/new?device=${id}`)),
    repairBack: createAction('stock.repairReturned', status === 'in_repair', eventPoster('repair_returned')),
    approvalBack: createAction('stock.approvalReturned', status === 'with_customer_for_approval', eventPoster('approval_returned')),
    sticker: createAction('label.button', true, sheetOpener('sticker')),
    price: createAction('stock.changePrice', true, sheetOpener('price')),
    note: createAction('stock.addNote', true, sheetOpener('note')),
    edit: createAction('crud.editDetails', true, sheetOpener('edit')),
    changeSeller: createAction('purchase.fix.partyButton', purchaseId, pageOpener(`/purchases/${purchaseId}?change=1`)),
    changePaid: createAction('purchase.paidFix.button', purchaseId, pageOpener(`/purchases/${purchaseId}?paid=1`)),
    returnSeller: createAction('pret.button', purchaseId && isUnitOnShelf, pageOpener(`/purchases/${purchaseId}?return=${id}`)),
    fixCost: createAction('purchase.costFix.button', unsoldPurchaseId && hasPurchasePrice && isOwnedByShop(status), sheetOpener('fixCost')),
    changeBuyer: createAction('sale.fix.button', saleId, pageOpener(`/sales/${saleId}?change=1`)),
    balances: createAction('bal.short', mayManage, pageOpener(`/balances?q=${encodeURIComponent(unit.imei1)}`)),
    fixImei: createAction('stock.fixImei.button', mayManage && takesImei(unit), sheetOpener('fixImei')),
    lock: createAction('devx.lock.button', isUsed, sheetOpener('lock')),
    retype: createAction('devx.retype', mayManage && unit.category !== 'laptop', sheetOpener('retype')),
    transfer: createAction('transfer.sendBranch', isUnitOnShelf && mayManage && hasBranches, pageOpener(`/transfers/new?device=${id}`)),
    removeOld: createAction('crud.removeOldStock', mayManage && isUnitOnShelf && isUntouchedOpeningStock(history), sheetOpener('removeOld')),
    writeOff: createAction('stock.writeOff', mayManage && isUnitOnShelf, sheetOpener('writeOff')),
    turnedUp: createAction('stock.turnedUp', mayManage && isWrittenOff(unit), sheetOpener('turnedUp')),
    deletePurchase: createAction('del.deletePurchase', unsoldPurchaseId && isUnitOnShelf, pageOpener(`/purchases/${purchaseId}?delete=1`)),
    deleteSale: createAction('del.deleteSale', saleId, pageOpener(`/sales/${saleId}?delete=1`)),
  }
}

/** Whether an action deletes the unit. Each unit has at most one such action. */
export const isDeleteAction = ({ key }: DeviceAction) =>
  key === 'removeOld' || key === 'deletePurchase' || key === 'deleteSale'
