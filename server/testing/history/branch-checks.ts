import { expect } from 'vitest'
import type { Day } from '../../../contract/days.ts'
import { sumOf, toPaisa } from '../../../contract/money.ts'
import { pageSize } from '../../../contract/pagination.ts'
import type { Party } from '../../../contract/parties.ts'
import type { BooksChecks } from '../../../contract/reports/checks.ts'
import type { OpenBalances, PartyUnitRow, PartyUnits } from '../../../contract/reports/parties.ts'
import type { StockStatus } from '../../../contract/stock/devices.ts'
import { sumMoneyByAccountKind } from '../../books/cash-accounts.ts'
import { sql } from '../../core/database/database.ts'
import { checkBooks } from '../books.ts'
import { expectOk, readLedger } from '../goods.ts'
import { type TestUser, testApp } from '../shop.ts'
import { checkClaims } from './claims.ts'
import type { Branch } from './till.ts'

/** Checks everything that must always be true in a business, whatever has happened in it since the given day. */
export async function checkBranches(branches: Branch[], since: Day, today: Day) {
  const ledgers = []
  for (const { id, owner } of branches) {
    await checkClaims(id, owner, today)
    await checkBooks(id)
    expect(await listWrongDocuments(id)).toEqual([])
    await checkClosedDays(id)
    const ledger = await readLedger(id)
    ledgers.push(ledger)
    await checkStock(owner, ledger.inventory ?? 0)
    await checkKhatas(owner)
    const { checks } = await expectOk<BooksChecks>(
      owner.get(`/shop-audit/reconcile?date_from=${since}&date_to=${today}`),
    )
    expect(checks.filter(({ ok }) => !ok)).toEqual([])
  }
  expect(sumOf(ledgers, (ledger) => toPaisa(ledger.branch_transfer ?? 0))).toBe(0)
}

/** Checks that the cash of each closed day is still the same as when it was counted. */
export async function checkClosedDays(shop: string) {
  const { database } = await testApp()
  await database.snapshot(async (tx) => {
    const closedDays = await tx.list<Record<'day' | 'opening' | 'in' | 'out' | 'before', never>>(sql`
      select day, opening_paisa as opening, in_paisa as in, out_paisa as out, (
        select coalesce(sum(debit_paisa - credit_paisa), 0)::bigint from journal_line line
        join cash_account on cash_account.shop_id = line.shop_id and cash_account.id = cash_account_id and kind = 'cash'
        where line.shop_id = day_close.shop_id and line.day < day_close.day
      ) as before
      from day_close where shop_id = ${shop} order by day`)
    for (const { day, before, ...countedCash } of closedDays) {
      const drawers = (await sumMoneyByAccountKind(tx, shop, day)).find(({ kind }) => kind === 'cash')
      expect({ opening: before, in: drawers?.in_paisa, out: drawers?.out_paisa }, day).toEqual(countedCash)
    }
  })
}

const queryByCard = {
  on_hand: 'statuses=in_stock,faulty,in_repair,with_customer_for_approval',
  available: 'sellable=true',
  reserved: 'reserved=true',
  approval: 'status=with_customer_for_approval',
  inspection: 'inspection=true',
  in_repair: 'status=in_repair',
  faulty: 'status=faulty',
  locked: 'locked=true',
}

async function checkStock(owner: TestUser, ledgerValue: number) {
  const status = await expectOk<StockStatus>(owner.get('/devices/stock-status'))
  expect(status.value_cost).toBe(ledgerValue)
  const unitCounts: Record<string, number> = {}
  for (const [card, query] of Object.entries(queryByCard))
    unitCounts[card] = (await expectOk<unknown[]>(owner.get(`/devices?${query}&limit=1000`))).length
  expect(status.units).toEqual(unitCounts)
  const items = await expectOk<{ qty: number; fitted: number }[]>(owner.get('/accessories'))
  expect(status.items.out).toBe(items.filter(({ qty, fitted }) => qty <= fitted).length)
  expect(status.items.low).toBe((await expectOk<unknown[]>(owner.get('/accessories?low_only=true'))).length)
}

async function checkKhatas(owner: TestUser) {
  const items = (await expectOk<OpenBalances>(owner.get('/balances'))).groups.flatMap((group) => group.items)
  for (const { id, name, balance } of await expectOk<Party[]>(owner.get('/parties'))) {
    const partyItems = items.filter(({ party_id }) => party_id === id)
    const openBalance = sumOf(
      partyItems,
      ({ amount, direction }) => toPaisa(amount) * (direction === 'get' ? 1 : -1),
    )
    expect(openBalance, name).toBe(toPaisa(balance))
    await checkPartyUnits(owner, id)
  }
}

/** Checks that the totals of each model match the single units. */
async function checkPartyUnits(owner: TestUser, partyId: string) {
  const { models } = await expectOk<PartyUnits>(owner.get(`/parties/${partyId}/units`))
  const rows: PartyUnitRow[] = []
  for (let nextQueries = ['']; nextQueries.length; ) {
    const nextRows = await expectOk<PartyUnitRow[]>(
      owner.get(`/parties/${partyId}/units/rows${nextQueries[0]}`),
    )
    rows.push(...nextRows)
    nextQueries = nextRows.length === pageSize ? [`?before=${nextRows.at(-1)!.id}`] : []
  }
  const modelCounts = models.map(({ role, model_id, count, agreed, open }) => {
    const modelRows = rows.filter((row) => row.role === role && row.model_id === model_id)
    expect(count).toBe(modelRows.length)
    expect([agreed, open].map((amount) => toPaisa(amount!))).toEqual([
      sumOf(modelRows, (row) => toPaisa(row.agreed!)),
      sumOf(modelRows, (row) => toPaisa(row.remaining!)),
    ])
    return count
  })
  expect(sumOf(modelCounts, Number)).toBe(rows.length)
}

/**
 * Lists documents whose amounts differ from the ledger, and units whose status differs from their loans, repairs, sales and ID
 * checks.
 */
async function listWrongDocuments(shop: string) {
  const { database } = await testApp()
  return database.snapshot((tx) =>
    tx.list(sql`
      with booked as materialized (
        select document_id as id, account, sum(debit_paisa - credit_paisa) as paisa
        from journal_line line join journal_entry entry on entry.shop_id = line.shop_id and entry.id = entry_id
        where line.shop_id = ${shop} group by 1, 2
      ),
      said (id, no, is_void, amounts) as (
        select id, no, voided_at is not null, jsonb_build_object(
          'cash', paid_paisa, 'people', total_paisa - paid_paisa, 'cogs', cost_paisa, 'inventory', -cost_paisa, 'tax_payable', -tax_paisa)
        from sale where shop_id = ${shop}
        union all
        select id, no, voided_at is not null, jsonb_build_object('cash', -paid_paisa, 'people', paid_paisa - total_paisa)
        from purchase where shop_id = ${shop}
        union all
        select id, no, voided_at is not null, jsonb_build_object('cash', refund_paisa * case kind when 'sale' then -1 else 1 end)
        from bill_return where shop_id = ${shop}
      ),
      bill as (
        select id, no, party_id, total_paisa - paid_paisa - trade_in_paisa as left_paisa from sale where shop_id = ${shop} and voided_at is null
        union all
        select id, no, party_id, total_paisa - paid_paisa - trade_in_paisa from purchase where shop_id = ${shop} and voided_at is null
      )
      select no, key as what from said cross join jsonb_each_text(amounts)
      left join booked on booked.id = said.id and account = key
      where coalesce(paisa, 0) <> case when is_void then 0 else value::bigint end
      union all
      select no, 'debt' from bill left join debt on document_id = id
      where bill.party_id is not null and (debt.party_id, amount_paisa) is distinct from (bill.party_id, (left_paisa - (
        select coalesce(sum(amount_paisa - refund_paisa - cut_paisa), 0) from bill_return
        where bill.id in (sale_id, purchase_id) and voided_at is null
      ))::bigint)
      union all
      select imei1, 'place' from device
      where shop_id = ${shop} and (
        (status = 'on_loan')::int <> (select count(*) from loan where device_id = device.id and status = 'out')
        or (status = 'in_repair')::int <> (select count(*) from repair_job where device_id = device.id and closed_on is null)
        or (status = 'sold')::int <> (
          select count(*) from sale_line where device_id = device.id and round = device.round and not is_void and return_id is null
        )
      )
      union all
      select imei1, 'ID check' from device
      left join branch_round own on (own.shop_id, own.device_id, own.round) = (device.shop_id, device.id, device.round)
      join id_check made on (made.shop_id, made.device_id, made.round)
        = (coalesce(home_shop_id, device.shop_id), coalesce(home_device_id, device.id), coalesce(home_round, device.round))
      where device.shop_id = ${shop} and result = 'clear' and verification_status not in ('clear', 'flagged')
      union all
      select imei1, 'flag' from device
      -- A removed unit is only flagged as stolen when it comes in again.
      where shop_id = ${shop} and status <> 'removed' and verification_status <> 'flagged' and exists (
        select from device other where other.imei1 = device.imei1 and other.verification_status = 'flagged'
          and other.shop_id in (select id from shop where business_id = (select business_id from shop where id = ${shop}))
      )`),
  )
}
