import { assistantRefusals } from './refusals/assistant.ts'
import { attendanceRefusals } from './refusals/attendance.ts'
import { billRefusals } from './refusals/bills.ts'
import { bulkRefusals } from './refusals/bulk.ts'
import { buyingRefusals } from './refusals/buying.ts'
import { catalogueRefusals } from './refusals/catalogue.ts'
import { controlRefusals } from './refusals/control.ts'
import { goodsRefusals } from './refusals/goods.ts'
import { itemRefusals } from './refusals/items.ts'
import { loanAndTransferRefusals } from './refusals/loans-and-transfers.ts'
import { moneyRefusals } from './refusals/money.ts'
import { repairRefusals } from './refusals/repairs.ts'
import { reportRefusals } from './refusals/reports.ts'
import { requestRefusals } from './refusals/requests.ts'
import { returnRefusals } from './refusals/returns.ts'
import { unitChangeRefusals } from './refusals/unit-changes.ts'
import { userRefusals } from './refusals/users.ts'

/**
 * All refusals of the server: the HTTP status and the message, in English (also for Roman Urdu) and in Urdu. `{{name}}` is
 * replaced by a value.
 *
 * After a status of 500 or above, devices stop sending their outbox, so use it only if the server can save nothing at all. Use
 * 401 only for an expired sign-in or a wrong password or PIN, 403 for a missing right, and 404 for a record of another shop.
 */
export const refusals = {
  ...requestRefusals,
  ...userRefusals,
  ...moneyRefusals,
  ...reportRefusals,
  ...attendanceRefusals,
  ...billRefusals,
  ...bulkRefusals,
  ...catalogueRefusals,
  ...loanAndTransferRefusals,
  ...repairRefusals,
  ...buyingRefusals,
  ...assistantRefusals,
  ...controlRefusals,
  ...unitChangeRefusals,
  ...goodsRefusals,
  ...returnRefusals,
  ...itemRefusals,
} as const satisfies Record<string, { status: number; en: string; ur: string }>

export type RefusalCode = keyof typeof refusals

/** The field `error` in the body of a refused request. */
export interface RefusalBody {
  code: RefusalCode
  message_en: string
  message_ur: string
  details?: unknown
}
