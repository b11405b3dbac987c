import { expect } from 'vitest'
import { addDays, type Day, shopDay } from '../../../contract/days.ts'
import { heldPiecesSql } from '../../accessories/item-sql.ts'
import { sql } from '../../core/database/database.ts'
import { addParty, enterItem, expectOk, itemLine } from '../goods.ts'
import { createSeededRandom } from '../random.ts'
import { expectSameReports, readReports } from '../reports.ts'
import { startShop, type TestUser, testApp } from '../shop.ts'
import { travelTo } from '../worked-example.ts'
import { itemDeeds } from './items.ts'
import { moneyDeeds } from './money.ts'
import { purchaseDeeds } from './purchases.ts'
import { repairDeeds } from './repairs.ts'
import { returnDeeds } from './returns.ts'
import { saleDeeds } from './sales.ts'
import { readState } from './state.ts'
import { type Answer, type Branch, type Deeds, fromAbroad, openTill, type Till } from './till.ts'
import { unitDeeds } from './units.ts'

const deeds: Deeds = {
  ...unitDeeds,
  ...itemDeeds,
  ...purchaseDeeds,
  ...saleDeeds,
  ...returnDeeds,
  ...repairDeeds,
  ...moneyDeeds,
}
const weightedNames = Object.entries(deeds).flatMap(([name, [weight]]) =>
  Array.from({ length: weight }, () => name),
)

/** The history crosses the end of a month. */
const firstDay = '2025-03-28'

interface Options {
  seed: number
  days?: number
  deedsPerDay?: number
  /** Called at the end of each day, while the clock still shows that day. */
  eachEvening?: (day: Day, branches: Branch[]) => Promise<void>
}

/**
 * Simulates some days of a business with two branches. Users of every role do random deeds through the real routes. On the last
 * day, they continue until each deed has succeeded at least once.
 */
export async function simulateHistory({ seed, days = 5, deedsPerDay = 120, eachEvening }: Options) {
  const seededRandom = createSeededRandom(seed)
  await travelTo(addDays(firstDay, -7))
  const branches = await openBranches()
  const tills = [
    openTill(branches[0], branches[1], seededRandom),
    openTill(branches[1], branches[0], seededRandom),
  ]
  const successCounts: Record<string, number> = Object.fromEntries(
    Object.keys(deeds).map((name) => [name, 0]),
  )
  const undoableNames = new Set<string>()
  const listMissingDeeds = () => Object.keys(successCounts).filter((name) => !successCounts[name])

  const doDeed = async (name: string) => {
    const till = tills[seededRandom.random() < 0.75 ? 0 : 1]!
    const previousState = till.chance(0.2) && (await readState(branches))
    const answer = await deeds[name]![1](till)
    if (!answer) return
    if (answer.status >= 400) {
      if (previousState)
        expect(
          (await readState(branches)).linesWithout([]),
          `${name}: a refused request has changed something`,
        ).toEqual(previousState.linesWithout([]))
      return
    }
    successCounts[name]!++
    if (answer.undo) undoableNames.add(name)
    if (!previousState || !answer.undo) return
    const undoAnswer = await answer.undo()
    // Some pieces may have been sold before they were bought. Pieces that a deed adds then count as sold or reserved immediately,
    // so the deed can't be undone.
    if (
      previousState.oversoldItemIds.length &&
      /not_in_shop|reserved|fitted|pieces_gone|moved_on_in_branch|moved_after_return/.test(
        JSON.stringify(undoAnswer.body),
      )
    )
      return
    if (isBlockedByBranch(answer, undoAnswer)) return
    expect(
      undoAnswer.status,
      `${name}: undoing it immediately was refused: ${JSON.stringify(undoAnswer.body)}`,
    ).toBeLessThan(300)
    // Don't compare items that were sold before they were bought. A purchase corrects their cost, and voiding the purchase
    // doesn't restore the old cost.
    const latestState = await readState(branches)
    const [latestLines, previousLines] = [latestState, previousState].map((state) =>
      state
        .linesWithout(previousState.oversoldItemIds)
        // Undoing a return or a repair can change which credit has paid which bill. So compare only what is owed, and not what has
        // paid what.
        .filter((line) => !((name in returnDeeds || name in repairDeeds) && line.startsWith('settled'))),
    )
    expect(latestLines, `${name}: undoing it immediately did not restore everything`).toEqual(previousLines)
  }

  /** Does random deeds and undoes them immediately. Checks that every report is then the same as before. */
  const checkUndoing = async (days: Day[]) => {
    // First buy the pieces that the shop has sold without having them. Otherwise a random purchase would change their cost, and
    // undoing it wouldn't restore the old one.
    for (const till of tills) await buyMissingPieces(till)
    const readAllReports = async () => [
      await readReports(branches[0].owner, days),
      await readReports(branches[1].owner, days),
    ]
    let previousReports = await readAllReports()
    const undoneNames: string[] = []
    while (undoneNames.length < 8) {
      const name = seededRandom.pick([...undoableNames])
      const answer = await deeds[name]![1](seededRandom.pick(tills))
      if (!answer || answer.status >= 400) continue
      const undoAnswer = await answer.undo?.()
      if (undoAnswer && !isBlockedByBranch(answer, undoAnswer)) {
        expect(undoAnswer.status, name).toBeLessThan(300)
        undoneNames.push(name)
      } else previousReports = await readAllReports()
    }
    for (const [branch, latestReports] of (await readAllReports()).entries())
      expectSameReports(latestReports, previousReports[branch]!, undoneNames.join(', '))
  }

  const simulatedDays = Array.from({ length: days }, (_, index) => addDays(firstDay, index))
  for (const day of simulatedDays) {
    await travelTo(day)
    for (let count = 0; count < deedsPerDay; count++) await doDeed(seededRandom.pick(weightedNames))
    if (day === simulatedDays.at(-1)) {
      for (let attempt = 0; attempt < 3000 && listMissingDeeds().length; attempt++)
        await doDeed(seededRandom.pick(attempt % 2 ? weightedNames : listMissingDeeds()))
      expect(listMissingDeeds(), 'deeds that never succeeded').toEqual([])
    }
    if (eachEvening) {
      await checkUndoing([day, addDays(day, -seededRandom.pick([1, 2, 3]))])
      await eachEvening(day, branches)
    }
    for (const { salesman } of branches)
      if (day === firstDay || seededRandom.random() < 0.4)
        await expectOk(salesman.post('/expenses/day-close', { counted: 50_000 }))
  }
  return { branches, days: simulatedDays, successCounts }
}

/** A sale on an earlier day can't be undone if the phone has been in another branch since. */
const isBlockedByBranch = (answer: Answer, undoAnswer: Answer) =>
  /^(stands_in|sold_by)_branch$/.test(undoAnswer.code ?? '') && answer.body.date < shopDay(new Date())

async function buyMissingPieces(till: Till) {
  const shortages = await till.list<{ id: string; name: string; missing: number }>(sql`
    select id, name, ${heldPiecesSql()} - qty as missing from item where ${till.inBranchSql} and qty < ${heldPiecesSql()} order by name, sku`)
  const misc = shortages.map((item) => itemLine(item, item.missing, 100))
  const bill = { kind: 'supplier', party_id: await till.pickParty(), misc, paid: 0 }
  if (misc.length) await expectOk(till.owner.post('/purchases', bill))
}

/**
 * Creates two branches with the same users, and with a few parties and items in each. They value their items differently: by
 * average cost (`avg`) and by `fifo`.
 */
export async function openBranches(): Promise<[Branch, Branch]> {
  const shop = await startShop()
  const secondShop = await shop.openBranch()
  const staff = {
    manager: await shop.hire('manager'),
    salesman: await shop.hire('salesman'),
    technician: await shop.hire('technician'),
  }
  const { database } = await testApp()
  for (const { id } of Object.values(staff))
    await database.transaction((tx) =>
      tx.run(sql`insert into shop_member (shop_id, user_id) values (${secondShop.id}, ${id})`),
    )
  await expectOk(secondShop.owner.patch('/shops/current', { item_prefs: { valuation: 'fifo' } }))
  for (const { owner } of [shop, secondShop]) {
    for (const name of ['Ali', 'Sana', 'Zain'])
      await addParty(owner, name, { kinds: ['customer', 'supplier', 'technician'] })
    // Only somebody who is no customer can be paid in advance.
    await addParty(owner, 'Hamza', { kinds: ['supplier', 'technician'] })
    // A payment can create a money account, which stays when the payment is undone. Create these accounts now, because the test
    // compares the books before a payment with those after its undo.
    const payments = [
      { method: 'online', bank: 'Easypaisa' },
      { method: 'online', bank: 'JazzCash' },
      { method: 'cheque', bank: 'UBL' },
      fromAbroad(1),
    ]
    const { id: party_id } = await addParty(owner, 'Noor')
    for (const payment of payments)
      await expectOk(owner.post('/payments', { party_id, direction: 'in', amount: 1, payment }))
    // Enter a repair now, because reports leave out the figures on repairs until there is one.
    await expectOk(owner.post('/repairs', { party_id, device_desc: 'Redmi 12', fault_text: 'dead' }))
    await enterItem(owner)
    await enterItem(owner, { name: 'Watch', category: 'watch', opening_qty: 3, opening_cost: 333.33 })
  }
  const inSecondShop = (user: TestUser) => userInShop(secondShop.id, user)
  return [
    { id: shop.id, owner: shop.owner, ...staff },
    {
      ...secondShop,
      manager: inSecondShop(staff.manager),
      salesman: inSecondShop(staff.salesman),
      technician: inSecondShop(staff.technician),
    },
  ]
}

function userInShop(shop: string, user: TestUser): TestUser {
  const withShopId = (headers?: object) => ({ 'x-shop-id': shop, ...headers })
  return {
    ...user,
    get: (path, headers) => user.get(path, withShopId(headers)),
    delete: (path, headers) => user.delete(path, withShopId(headers)),
    post: (path, body, headers) => user.post(path, body, withShopId(headers)),
    put: (path, body, headers) => user.put(path, body, withShopId(headers)),
    patch: (path, body, headers) => user.patch(path, body, withShopId(headers)),
  }
}
