import { z } from 'zod'
import { date, file, money, strictObject } from '../answers.ts'
import { accountKinds, entryTypes } from '../money/books.ts'
import { AsOfQuery, PeriodQuery } from './periods.ts'
import { ReportExportQuery } from './tabs.ts'

/**
 * Screens translate the `key` of an account. Only money accounts (`cash:<id>`) and expense categories (`expense:<key>`) have a
 * name.
 */
const accountFields = { key: z.string(), name: z.string().optional(), name_ur: z.string().nullish() }

/** `count`: the number of parties, for `receivable` and `payable`. */
export const BookLine = strictObject({ ...accountFields, amount: money, count: z.number().optional() })
export type BookLine = z.output<typeof BookLine>

export const BalanceSheet = strictObject({
  assets: z.array(BookLine),
  total_assets: money,
  liabilities: z.array(BookLine),
  total_liabilities: money,
  owner: z.array(BookLine),
  total_owner: money,
  balanced: z.boolean(),
})
export type BalanceSheet = z.output<typeof BalanceSheet>

/** The balance of each account is either in `debit` or in `credit`. */
export const TrialBalance = strictObject({
  rows: z.array(strictObject({ ...accountFields, debit: money, credit: money })),
  debit: money,
  credit: money,
  balanced: z.boolean(),
})
export type TrialBalance = z.output<typeof TrialBalance>

/** `balance` is positive for income that was earned, and for liabilities that are owed. */
export const LedgerAccount = strictObject({ ...accountFields, kind: z.enum(accountKinds), balance: money })
export type LedgerAccount = z.output<typeof LedgerAccount>

export const LedgerRow = strictObject({
  type: z.enum(entryTypes),
  no: z.string().nullable(),
  date,
  party_name: z.string().nullable(),
  memo: z.string().nullable(),
  memo_ur: z.string().nullable(),
  debit: money,
  credit: money,
  balance: money,
  reversed: z.boolean(),
})
export type LedgerRow = z.output<typeof LedgerRow>

/** The sums and `count` cover the whole period. `rows` contains only its oldest entries. */
export const LedgerPage = strictObject({
  account: strictObject(accountFields),
  opening: money,
  debit: money,
  credit: money,
  closing: money,
  rows: z.array(LedgerRow),
  count: z.number(),
  /** The period has more entries than `rows`. The export contains all of them. */
  truncated: z.boolean(),
})
export type LedgerPage = z.output<typeof LedgerPage>

const account = z.string().min(1).max(200)

export const booksApi = {
  'GET /reports/balance-sheet': { query: AsOfQuery, answer: BalanceSheet },
  'GET /reports/trial-balance': { query: AsOfQuery, answer: TrialBalance },
  'GET /reports/chart-of-accounts': { answer: z.array(LedgerAccount) },
  'GET /reports/general-ledger': {
    query: PeriodQuery.extend({ account, limit: z.coerce.number().int().min(1).default(100) }),
    answer: LedgerPage,
  },
  'GET /exports/general-ledger': { query: ReportExportQuery.extend({ account }), answer: file },
} as const
