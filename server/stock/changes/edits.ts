import { toPaisa, toRupeesOrNull } from '../../../contract/money.ts'
import { type EditableDetail, editableDetails } from '../../../contract/stock/changes.ts'
import { isOnShelf, isSerial, normalizeSerial, takesImei } from '../../../contract/stock/values.ts'
import { logActivity } from '../../core/activity.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { cleanDetails, readUnitLabels, saveFormSuggestions } from '../details.ts'
import { readDevice } from '../devices.ts'
import { applyUnitEvents } from '../moves.ts'
import { type Approver, approvePrice, checkOwnerPin } from '../price-rules.ts'
import { describeUnitState, formatUnitName, readUnit, refuseTakenNumbers, type Unit } from '../units.ts'
import { changeImeis } from './imei.ts'

/** Routes that edit a unit: its details, its asking price, and the removal of its lock. */
export const unitEdits = defineRoutes((on) => {
  on.patch('/devices/:id', { who: shopStaff, prepare: checkOwnerPin }, changeUnit)
})

type UnitEditRequest = RequestTo<'PATCH /devices/:id'>

async function changeUnit(
  tx: Transaction,
  asker: Asker,
  request: UnitEditRequest,
  approver: Approver | null,
) {
  const unit = await readUnit(tx, asker.shop, request.id)
  const fieldsInRequest = editableDetails.filter((name) => request[name] !== undefined)
  const label = fieldsInRequest.length
    ? await editDetails(
        tx,
        asker,
        unit,
        Object.fromEntries(fieldsInRequest.map((name) => [name, request[name]])),
      )
    : unit.label
  if (request.asking_price !== undefined) await changeAskingPrice(tx, asker, unit, request, approver)
  if (request.lock_type === null) await removeLock(tx, asker, unit)
  const oldLabelPrefix = label === unit.label ? '' : `${unit.label} → `
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'device',
    ref: oldLabelPrefix + formatUnitName({ ...unit, label }),
  })
  return readDevice(tx, asker.shop, unit.id)
}

/** Saves the edited details and returns the unit's new name. */
async function editDetails(
  tx: Transaction,
  asker: Asker,
  unit: Unit,
  changedDetails: Partial<Pick<Unit, EditableDetail>>,
): Promise<string> {
  const { shop } = asker
  const details = cleanDetails({ ...unit, ...changedDetails })
  const label = (await readUnitLabels(tx, shop, [details]))[0]!

  // Don't change the serial number of a unit without an IMEI: it identifies the unit on its sticker and its bills.
  const serial = takesImei(unit) ? details.serial : unit.serial
  if (serial && serial !== unit.serial) {
    if (!isSerial(serial)) throw new Refusal('bad_serial', { unit: formatUnitName(unit) })
    await refuseTakenNumbers(tx, shop, [normalizeSerial(serial)], unit.id)
  }
  if (unit.category === 'phone')
    await changeImeis(tx, asker, unit, { imei1: unit.imei1, imei2: details.imei2 })

  if (label !== unit.label)
    await applyUnitEvents(tx, asker, [
      { unit, type: 'corrected', data: { field: 'model', from: unit.label, to: label } },
    ])

  const columns = rawSql([...editableDetails.filter((name) => name !== 'imei2'), 'lock_checks'].join(', '))
  await tx.run(sql`
    update device set (${columns}) = (
      select ${columns} from jsonb_populate_record(device, ${JSON.stringify({ ...details, serial })}::jsonb - 'imei1')
    )
    where shop_id = ${shop} and id = ${unit.id}`)
  await saveFormSuggestions(tx, shop, [details])
  return label
}

/**
 * Changes the asking price. Prices below the cost are accepted: refusing them would let a salesman find out the cost by trying.
 */
async function changeAskingPrice(
  tx: Transaction,
  asker: Asker,
  unit: Unit,
  { asking_price = 0, asking_reason }: UnitEditRequest,
  approver: Approver | null,
) {
  const asking_paisa = toPaisa(asking_price) || null
  if (asking_paisa === unit.asking_paisa) return
  const approvingOwner = await approvePrice(
    tx,
    asker,
    'asking_change',
    { entity: 'device', name: formatUnitName(unit), paisa: asking_paisa ?? 0 },
    approver,
  )
  const data = {
    from: toRupeesOrNull(unit.asking_paisa),
    to: toRupeesOrNull(asking_paisa),
    reason: asking_reason,
    approved_by: approvingOwner?.name ?? null,
  }
  await applyUnitEvents(tx, asker, [{ unit, type: 'price_changed', changes: { asking_paisa }, data }])
}

async function removeLock(tx: Transaction, asker: Asker, unit: Unit) {
  if (!canManage(asker)) throw new Refusal('forbidden')
  if (!isOnShelf(unit.status)) throw new Refusal('unit_not_free', describeUnitState(unit))
  if (!unit.lock_type) throw new Refusal('not_locked', { unit: formatUnitName(unit) })
  // The lock is removed, so clear the checks that had found it: otherwise the phone could not be sold. The answer about the carrier
  // stays, because a phone that is locked to a network can be sold.
  const lock_checks =
    unit.lock_checks &&
    Object.fromEntries(
      Object.entries(unit.lock_checks).map(([question, answer]) => [
        question,
        answer === 'not_cleared' && question !== 'carrier' ? 'cleared' : answer,
      ]),
    )
  await applyUnitEvents(tx, asker, [
    {
      unit,
      type: 'lock_checked',
      changes: { lock_type: null, lock_checks },
      data: { lock_removed: unit.lock_type },
    },
  ])
}
