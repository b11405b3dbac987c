import { assistantRefusals } from './refusals/assistant.ts'
import { attendanceRefusals } from './refusals/attendance.ts'
import { awayRefusals } from './refusals/away.ts'
import { billRefusals } from './refusals/bills.ts'
import { bulkRefusals } from './refusals/bulk.ts'
import { buyingRefusals } from './refusals/buying.ts'
import { catalogueRefusals } from './refusals/catalogue.ts'
import { controlRefusals } from './refusals/control.ts'
import { goodsRefusals } from './refusals/goods.ts'
import { itemRefusals } from './refusals/items.ts'
import { moneyRefusals } from './refusals/money.ts'
import { repairRefusals } from './refusals/repairs.ts'
import { reportRefusals } from './refusals/reports.ts'
import { requestRefusals } from './refusals/requests.ts'
import { returnRefusals } from './refusals/returns.ts'
import { unitChangeRefusals } from './refusals/unit-changes.ts'
import { userRefusals } from './refusals/users.ts'

/** Where these speak of a phone they mean the shop's goods. In the others it is a number, or only a mobile has it. */
export const refusalsOfGoods = { ...awayRefusals, ...repairRefusals, ...buyingRefusals }

/**
 * Every refusal that the shop server can answer: its HTTP status and the sentence that users read, in English
 * (also shown on the Roman Urdu screens) and in Urdu. `{{name}}` is filled in when the refusal is made.
 *
 * Status below 500, unless nothing can be saved at all: a 500 holds up every later write that waits on a phone. 401 means only "this
 * sign-in is over" or a wrong password or PIN; a missing right is 403, another shop's record 404.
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
  ...refusalsOfGoods,
  ...assistantRefusals,
  ...controlRefusals,
  ...unitChangeRefusals,
  ...goodsRefusals,
  ...returnRefusals,
  ...itemRefusals,
} as const satisfies Record<string, { status: number; en: string; ur: string }>

export type RefusalCode = keyof typeof refusals

/** The record `error` in the body of a refused request. */
export interface RefusalBody {
  code: RefusalCode
  message_en: string
  message_ur: string
  details?: unknown
}
