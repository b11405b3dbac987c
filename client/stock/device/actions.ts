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
  d: Device
  onClose: () => void
}

type StatusEvent = 'faulty_cleared' | 'repair_returned' | 'approval_returned'

export interface DeviceAction {
  key: keyof ReturnType<typeof allActions>
  label: TextKey
  run: () => void
}

interface Page {
  /** Empty until the history has loaded. */
  history: readonly DeviceHistoryEntry[]
  mayManage: boolean
  hasBranches: boolean
  go: (address: string) => void
  open: (sheet: DeviceSheetName) => void
  post: (event: StatusEvent) => void
}

/** Lists what this user can do with the unit now. All views of the page take their buttons from this list. */
export const listDeviceActions = (d: Device, page: Page): DeviceAction[] =>
  Object.entries(allActions(d, page)).flatMap(([key, { label, when, run }]) =>
    when ? { key: key as DeviceAction['key'], label, run } : [],
  )

export const findAction = (acts: DeviceAction[], key: DeviceAction['key']) =>
  acts.find((act) => act.key === key)

function allActions(d: Device, { history, mayManage, hasBranches, go, open, post }: Page) {
  const { id, status, verification_status: check } = d
  const action = (label: TextKey, when: unknown, run: () => void) => ({ label, when, run })
  const page = (address: string) => () => go(address)
  const sheet = (name: DeviceSheetName) => () => open(name)
  const event = (type: StatusEvent) => () => post(type)

  const inStock = status === 'in_stock'
  const onShelf = isOnShelf(status)
  const isUsed = d.condition !== 'box_pack'
  const purchase = mayManage && findPurchaseEvent(history)?.document_id
  const unsoldPurchase = !isSoldSincePurchase(history) && purchase
  const sale = mayManage && status === 'sold' && findSaleEvent(history)?.document_id
  const hasPrice = purchasePrice(history) !== null

  // `verify` stays available after the check, because the police may ask for its papers.
  // biome-ignore format: a table
  return {
    sell: action('stock.sell', onShelf && check !== 'flagged', page(`/sale/new?device=${id}`)),
    verify: action('stock.verify', check !== 'not_required' || isUsed, page(`/stock/${id}/verify`)),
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
    changeSeller: action('purchase.fix.partyButton', purchase, page(`/purchases/${purchase}?change=1`)),
    changePaid: action('purchase.paidFix.button', purchase, page(`/purchases/${purchase}?paid=1`)),
    returnSeller: action('pret.button', purchase && onShelf, page(`/purchases/${purchase}?return=${id}`)),
    fixCost: action('purchase.costFix.button', unsoldPurchase && hasPrice && isOwnedByShop(status), sheet('fixCost')),
    changeBuyer: action('sale.fix.button', sale, page(`/sales/${sale}?change=1`)),
    balances: action('bal.short', mayManage, page(`/balances?q=${encodeURIComponent(d.imei1)}`)),
    fixImei: action('stock.fixImei.button', mayManage && takesImei(d), sheet('fixImei')),
    lock: action('devx.lock.button', isUsed, sheet('lock')),
    retype: action('devx.retype', mayManage && d.category !== 'laptop', sheet('retype')),
    transfer: action('transfer.sendBranch', onShelf && mayManage && hasBranches, page(`/transfers/new?device=${id}`)),
    removeOld: action('crud.removeOldStock', mayManage && onShelf && isUntouchedOpeningStock(history), sheet('removeOld')),
    writeOff: action('stock.writeOff', mayManage && onShelf, sheet('writeOff')),
    turnedUp: action('stock.turnedUp', mayManage && isWrittenOff(d), sheet('turnedUp')),
    deletePurchase: action('del.deletePurchase', unsoldPurchase && onShelf, page(`/purchases/${purchase}?delete=1`)),
    deleteSale: action('del.deleteSale', sale, page(`/sales/${sale}?delete=1`)),
  }
}

const mainKeys: DeviceAction['key'][] = ['sell', 'return', 'repairBack', 'approvalBack', 'turnedUp']

/** Finds the main action, such as "Sell" for a unit in stock. */
export const findMainAction = (acts: DeviceAction[]) => acts.find(({ key }) => mainKeys.includes(key))

/** Whether an action deletes the unit. Each unit has at most one such action. */
export const isDeleting = ({ key }: DeviceAction) =>
  key === 'removeOld' || key === 'deletePurchase' || key === 'deleteSale'
