import type { ChangePreview, DeleteBlocker } from '../../../contract/corrections.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import { isOnShelf } from '../../../contract/stock/values.ts'
import { emptySql, listViaJson, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker } from '../../core/http/requests.ts'
import { checkStateToken, createStateToken } from '../../core/state-tokens.ts'
import { listUnits, type Unit } from '../../stock/units.ts'
import { type BillKind, billKinds } from '../bill-kinds.ts'
import { billStateTokenSql, withDebt } from '../bill-sql.ts'
import { readReturnRecord } from './records.ts'
import type { LiveReturn } from './rows.ts'
import { canSeePrices } from './to-seller.ts'

/** A return that is being made, voided or replaced. The user sees a preview of its effects and then confirms it. */
export interface ReturnChange<Result extends { id: string } = { id: string }> {
  kind: BillKind
  bill_id: string
  /** The return that is voided or replaced. */
  oldReturn?: LiveReturn
  /** The request for the new return. Absent if the old return is only voided, and not replaced. */
  newRequest?: object
  apply: () => Promise<Result>
}

/** Makes the change, unless something has changed since the user saw its preview. */
export async function checkAndApplyChange<Result extends { id: string }>(
  tx: Transaction,
  { shop }: Asker,
  change: ReturnChange<Result>,
  token: string | null | undefined,
) {
  if (token) checkStateToken(token, await createPreviewToken(tx, shop, change))
  return change.apply()
}

/** Makes the change in the database, and reads its effects. The gate then rolls the transaction back. */
export async function previewChange(
  tx: Transaction,
  asker: Asker,
  change: ReturnChange,
): Promise<ChangePreview> {
  const { shop } = asker
  const { kind, oldReturn, newRequest } = change
  const changeFields = { kind, undo: !newRequest, replaces: Boolean(oldReturn && newRequest) }
  const token = await createPreviewToken(tx, shop, change)
  const unitsBefore = await listUnitsOfBills(tx, shop, change)
  const previousEntryIds = oldReturn ? await listEntryIds(tx, shop, [oldReturn.id]) : []

  const savedReturnOrBlockers = await change.apply().catch(blockersFromError)
  if (Array.isArray(savedReturnOrBlockers))
    return { ...changeFields, ok: false, blockers: savedReturnOrBlockers, token }

  const returnRecord = await readReturnRecord(tx, shop, savedReturnOrBlockers.id)
  const devices = listMovedDevices(unitsBefore, await listUnitsOfBills(tx, shop, change))
  const entryIds = await listEntryIds(
    tx,
    shop,
    oldReturn ? [oldReturn.id, savedReturnOrBlockers.id] : [savedReturnOrBlockers.id],
  )
  const accountChanges = await sumByAccount(
    tx,
    shop,
    entryIds.filter((id) => !previousEntryIds.includes(id)),
  )
  const showsPrices = kind === 'sale' || (await canSeePrices(tx, asker, change.bill_id))
  return {
    ...changeFields,
    ok: true,
    blockers: [],
    token,
    original: {
      ...(oldReturn && { no: oldReturn.no }),
      bill_no: returnRecord.bill_no,
      bill_date: returnRecord.bill_date,
      party_name: returnRecord.party_name,
      items: returnRecord.items.map(({ label, imei, price, cost }) => ({
        label,
        imei,
        sold_for: showsPrices ? price : null,
        cost,
      })),
    },
    devices,
    stock_count: sumOf(devices, (unit) => Number(isOnShelf(unit.after)) - Number(isOnShelf(unit.before))),
    kept: returnRecord.kept,
    cash: listCashChanges(accountChanges),
    // The change of the supplier's khata is the price of the goods, so show khatas only to users who may see prices.
    khata: showsPrices ? listKhataChanges(accountChanges) : [],
    ...summarizeBooks(kind, accountChanges),
  }
}

/**
 * Returns the records because of which a change was refused, so that the preview can list them. Any other error is thrown again.
 */
function blockersFromError(error: unknown): DeleteBlocker[] {
  const { blockers } = ((error instanceof Refusal && error.body.details) || {}) as {
    blockers?: DeleteBlocker[]
  }
  if (!blockers) throw error
  return blockers
}

const listUnitsOfBills = (tx: Transaction, shop: string, change: ReturnChange) =>
  listUnits(
    tx,
    shop,
    sql`id = any(array(
      select device_id from ${rawSql(change.kind)}_line
      where shop_id = ${shop} and ${rawSql(change.kind)}_id = any(${listBillIds(change)}::uuid[])
    ))`,
  )

/** Lists the units that the change has moved, with their status before and after it. */
function listMovedDevices(unitsBefore: Unit[], unitsAfter: Unit[]) {
  const previousUnits = new Map(unitsBefore.map((unit) => [unit.id, unit]))
  return unitsAfter.flatMap(({ id, label, imei1, status, last_seq }) => {
    const previousUnit = previousUnits.get(id)!
    return last_seq === previousUnit.last_seq
      ? []
      : { device_id: id, label, imei: imei1, before: previousUnit.status, after: status }
  })
}

const listBillIds = ({ bill_id, oldReturn }: ReturnChange) =>
  oldReturn ? [bill_id, oldReturn.bill_id] : [bill_id]

/**
 * Returns a state token for everything that the preview was calculated from. The cash balance isn't included, because in a busy
 * shop it changes all the time. A return to the seller doesn't depend on what is owed on the purchase, and a salesman could find out
 * this amount from the token, by trying values.
 */
async function createPreviewToken(tx: Transaction, shop: string, change: ReturnChange) {
  const bill = rawSql(change.kind)
  const debtColumns = change.kind === 'sale' ? sql`debt.amount_paisa, debt.settled_paisa,` : emptySql
  const state = await tx.list(sql`
    select ${bill}.id, ${billStateTokenSql(change.kind)} as token, ${debtColumns}
      (select balance_paisa from party where shop_id = ${shop} and id = ${bill}.party_id),
      (
        select sum((select last_seq from device where shop_id = ${shop} and id = line.device_id))
        from ${bill}_line line where line.shop_id = ${shop} and ${bill}_id = ${bill}.id
      ) as events
    from ${bill} ${withDebt(change.kind)}
    where ${bill}.shop_id = ${shop} and ${bill}.id = any(${listBillIds(change)}::uuid[]) order by ${bill}.id`)
  return createStateToken(change.oldReturn?.id, change.newRequest, state)
}

interface AccountChange {
  account: string
  /** The name of the cash account or the party. */
  name: string | null
  party_id: string | null
  balance_paisa: Paisa | null
  debit_paisa: Paisa
  credit_paisa: Paisa
  /** Debit minus credit. */
  paisa: Paisa
}

/** Lists the journal entries of these returns, with those that corrected the cost of their pieces. */
async function listEntryIds(tx: Transaction, shop: string, returnIds: string[]) {
  const entries = await tx.list<{ id: string }>(sql`
    select id from journal_entry where shop_id = ${shop} and document_id = any(${returnIds}::uuid[] || array(
      select id from item_movement where shop_id = ${shop} and document_id = any(${returnIds}::uuid[])
    ))`)
  return entries.map(({ id }) => id)
}

/** Adds up journal entries by account. */
const sumByAccount = (tx: Transaction, shop: string, entryIds: string[]) =>
  listViaJson<AccountChange>(
    tx,
    sql`
    with posted as (
      select account, cash_account_id, party_id, min(id) as first,
        sum(debit_paisa)::bigint as debit_paisa, sum(credit_paisa)::bigint as credit_paisa
      from journal_line where shop_id = ${shop} and entry_id = any(${entryIds}::uuid[]) group by 1, 2, 3
    )
    select account, coalesce(cash_account.name, party.name) as name, party_id, party.balance_paisa,
      debit_paisa, credit_paisa, debit_paisa - credit_paisa as paisa
    from posted
    left join cash_account on cash_account.shop_id = ${shop} and cash_account.id = cash_account_id
    left join party on party.shop_id = ${shop} and party.id = party_id
    order by first`,
  )

const listCashChanges = (accountChanges: AccountChange[]) =>
  accountChanges
    .filter(({ account, paisa }) => account === 'cash' && paisa)
    .map(({ name, paisa }) => ({ account: name!, change: toRupees(paisa) }))

/** Lists how the khatas' balances change. All khatas together are the ledger account `people`. */
const listKhataChanges = (accountChanges: AccountChange[]) =>
  accountChanges
    .filter(({ account }) => account === 'people')
    .map(({ party_id, name, balance_paisa, paisa }) => ({
      party_id: party_id!,
      name: name!,
      before: toRupees(balance_paisa! - paisa),
      after: toRupees(balance_paisa!),
    }))

function summarizeBooks(kind: BillKind, accountChanges: AccountChange[]) {
  const sumCredited = (accountPattern: RegExp) =>
    toRupees(sumOf(accountChanges, (row) => (accountPattern.test(row.account) ? -row.paisa : 0)))
  const { people: khataAccountName } = billKinds[kind]
  return {
    profit: sumCredited(/^(sales|cogs|other_income|purchases|expense:.*)$/),
    stock_value: -sumCredited(/^inventory$/),
    sales_change: sumCredited(/^sales$/),
    cogs_reversed: sumCredited(/^cogs$/),
    retained_income: sumCredited(/^other_income$/),
    journal: accountChanges.map(({ account, name, party_id, debit_paisa, credit_paisa }) => ({
      account: party_id ? `${khataAccountName}:${party_id}` : (name ?? account),
      debit: toRupees(debit_paisa),
      credit: toRupees(credit_paisa),
    })),
    balanced: sumOf(accountChanges, (row) => row.paisa) === 0,
  }
}
