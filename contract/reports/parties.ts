import { z } from 'zod'
import { date, file, money, secret, strictObject } from '../answers.ts'
import { ExportQuery } from '../documents.ts'
import { id, optionalText, PaginationQuery } from '../fields.ts'
import { AsOfQuery } from './periods.ts'
import { balanceViews } from './values.ts'

const textOrNull = z.string().nullable()
const count = z.number().int()

export const BalanceSource = z.enum(['invoice', 'purchase', 'repair', 'lab', 'other'])
export type BalanceSource = z.output<typeof BalanceSource>

/** `get`: the party owes the shop. `give`: the shop owes the party. */
const side = z.enum(['get', 'give'])

const BalancesQuery = z.object({
  view: z.enum(balanceViews).default('imei'),
  direction: side.optional(),
  q: optionalText(200),
})

/** One open amount on a khata. The balance of the khata is the sum of all amounts that the shop gets, minus those that it owes. */
export const BalanceItem = strictObject({
  party_id: z.string(),
  party_name: z.string(),
  source: BalanceSource,
  /** Only for the source `other`: what kind of amount it is. */
  other_kind: z.enum(['old_balance', 'lending', 'advance']).optional(),
  source_id: textOrNull,
  no: textOrNull,
  date: date.nullable(),
  imeis: z.array(z.string()),
  direction: side,
  amount: money,
  total: money.nullable(),
  paid: money.nullable(),
  /** `no` is `null` for free money. */
  payments: z.array(strictObject({ no: textOrNull, date, amount: money })),
})
export type BalanceItem = z.output<typeof BalanceItem>

export const BalanceGroup = strictObject({
  /** An IMEI, the id of a party, or `unallocated` for bills with several phones. */
  key: z.string(),
  label: z.string(),
  sub: textOrNull,
  parties: z.array(strictObject({ name: z.string() })),
  get: money,
  give: money,
  items: z.array(BalanceItem),
})
export type BalanceGroup = z.output<typeof BalanceGroup>

export const OpenBalances = strictObject({
  totals: strictObject({ get: money, give: money }),
  groups: z.array(BalanceGroup),
})
export type OpenBalances = z.output<typeof OpenBalances>

const unitAmount = secret(money, (row) => row.role === 'bought_from')

const role = z.enum(['bought_from', 'sold_to'])

export const PartyUnitRow = strictObject({
  /** The id of the phone's line on the bill. */
  id: z.string(),
  role,
  device_id: z.string(),
  /** Brand and model. */
  label: z.string(),
  storage_name: textOrNull,
  imei1: textOrNull,
  brand_id: textOrNull,
  brand_name: textOrNull,
  model_id: textOrNull,
  model_name: textOrNull,
  doc_type: z.enum(['invoice', 'purchase']),
  doc_id: z.string(),
  no: z.string(),
  date,
  agreed: unitAmount,
  paid: unitAmount,
  remaining: unitAmount,
  returned_at: date.nullable(),
})
export type PartyUnitRow = z.output<typeof PartyUnitRow>

/** How many phones of one model the party bought or sold, and for how much. */
export const PartyModel = strictObject({
  role,
  brand_id: z.string(),
  brand_name: z.string(),
  model_id: z.string(),
  model_name: z.string(),
  count,
  agreed: unitAmount,
  /** What is still owed for these phones: by the party that bought them, or by the shop. */
  open: unitAmount,
})
export type PartyModel = z.output<typeof PartyModel>

export const PartyUnits = strictObject({
  models: z.array(PartyModel),
  receivable: money,
  payable: secret(money.nullable()),
  /** What is owed for anything but phones. Secret: whoever knows the balance could calculate `payable` from this amount. */
  other: secret(money.nullable()),
})
export type PartyUnits = z.output<typeof PartyUnits>

/** Selects phones that the party bought or sold: all, those of a brand or model, or a single phone by the id of its bill line. */
export const PartyUnitChoice = z.object({
  role,
  brand_id: id.optional(),
  model_id: id.optional(),
  line_id: id.optional(),
})
export type PartyUnitChoice = z.output<typeof PartyUnitChoice>

const dueAmount = secret(money, (due) => due.document_type === 'purchase')

/**
 * What is still owed on a bill for the phones that the user has selected. `device_id` is set if more is due on the bill, so that a
 * payment pays only for these phones.
 */
export const PartyUnitDue = strictObject({
  document_type: z.enum(['invoice', 'purchase']),
  document_id: z.string(),
  document_no: z.string(),
  device_id: z.string().optional(),
  remaining: dueAmount,
  /** This part will be paid by free money that is already on the khata. */
  held: dueAmount,
})
export type PartyUnitDue = z.output<typeof PartyUnitDue>

export const JourneyEvent = strictObject({
  kind: z.enum(['sale', 'purchase', 'payment_in', 'payment_out', 'sale_return', 'purchase_return']),
  id: z.string(),
  /** Only for a return: the bill of the returned goods. */
  ref_id: textOrNull,
  no: z.string(),
  date,
  devices: z.array(strictObject({ label: z.string() })),
  amount: money,
})
export type JourneyEvent = z.output<typeof JourneyEvent>

const returns = strictObject({ count, amount: money })

/** Everything that the shop and one party did until the end of a day, without deleted documents and returned goods. */
export const PartyJourney = strictObject({
  first_transaction: date.nullable(),
  last_transaction: date.nullable(),
  sold: strictObject({ phones: count, bills: count, value: money, profit: secret(money) }),
  bought: strictObject({
    phones: count,
    bills: count,
    value: secret(money),
    /** The profit on phones that the shop bought from this party and sold to anybody. */
    sourced_profit: secret(money),
    sourced_sold: count,
  }),
  money: strictObject({
    received_total: money,
    received_at_counter: money,
    received_later: money,
    paid_total: money,
    paid_at_counter: secret(money),
    paid_later: money,
    refunded_to_them: money,
  }),
  returns: strictObject({ sale: returns, purchase: returns }),
  balance_as_of: money,
  /** Newest first. */
  timeline: z.array(JourneyEvent),
})
export type PartyJourney = z.output<typeof PartyJourney>

export const partyReportsApi = {
  'GET /balances': { query: BalancesQuery, answer: OpenBalances },
  'GET /parties/:id/units': { answer: PartyUnits },
  /** Returns the phones on unpaid bills first, then all others. */
  'GET /parties/:id/units/rows': {
    query: PaginationQuery.extend({ model_id: id.optional() }),
    answer: z.array(PartyUnitRow),
  },
  /** Returns the unpaid bills of the chosen phones, the oldest first. */
  'GET /parties/:id/units/due': { query: PartyUnitChoice, answer: z.array(PartyUnitDue) },
  'GET /shop-audit/parties/:id/journey': { query: AsOfQuery, answer: PartyJourney },
  'GET /exports/parties/:id/journey': { query: ExportQuery.extend(AsOfQuery.shape), answer: file },
} as const
