/*
 * Supplies the simulated history with random work on stock items, from creating and pricing them
 * to counting, reserving and converting them. Each deed pairs a weight with a function that sends
 * requests through a till and returns an answer, or nothing if there was no suitable row or a
 * first step was refused. The deeds share no state of their own: they find their items,
 * adjustments and reservations in the database.
 */
import { bulkPriceFields, variantAttributes } from '../../../contract/accessories/values.ts'
import { isManualAdjustmentSql } from '../../accessories/adjustments.ts'
import { sql } from '../../core/database/database.ts'
import { itemLine } from '../goods.ts'
import { type Deeds, reason, type Till } from './till.ts'
import { randomPhone } from './units.ts'

/**
 * The columns are named after the path parameters of the undo route, so a row can be passed on as
 * it is. Ordering by seq puts the newest adjustment last, which the undo of 'count adjusted'
 * needs.
 */
const adjustmentsSql = (till: Till) => sql`
  select item_id as id, id as movement_id from item_movement movement where ${till.inBranchSql} and ${isManualAdjustmentSql} order by seq`

/**
 * The weight is how often a name enters the draw, so 'count adjusted' with 4 comes up four times
 * as often as a deed with 1.
 */
export const itemDeeds: Deeds = {
  'new item': [
    1,
    (till) =>
      till.byManager('POST /accessories', {
        name: `Thing ${till.integer(1_000_000)}`,
        category: till.pick(['cable', 'charger', 'watch']),
        price: 900,
        opening_qty: till.pick([0, till.integer(8)]),
        opening_cost: till.amount(300),
        ...till.pick([{}, { tax_rate: 5, tax_inclusive: true }, { pricing_mode: 'markup', markup_pct: 40 }]),
      }),
  ],
  'item in colours': [
    1,
    (till) =>
      till.byManager('POST /accessories/with-variants', {
        name: `Cover ${till.integer(1_000_000)}`,
        category: 'cable',
        price: 900,
        opening_cost: till.amount(300),
        variant_by: variantAttributes[0],
        variants: ['Black', 'Blue'].map((label) => ({ label, opening_qty: till.integer(4) - 1 })),
      }),
  ],
  'prices raised': [
    1,
    (till) => till.byManager('POST /accessories/bulk-price', { field: bulkPriceFields[0], pct: 5 }),
  ],
  'sold past zero, then bought': [
    2,
    async (till) => {
      // The setting stays on after this deed, until 'valuation changed' draws it anew.
      await till.owner.patch('/shops/current', { item_prefs: { allow_negative_stock: true } })
      const [item, party_id] = [await till.pickItem(), await till.pickParty()]
      // With 4 pieces in stock and a draw of 2, 6 are sold and the stock becomes -2. Stock that is
      // already negative counts as 0 here.
      const misc = [itemLine(item, Math.max(0, item.qty) + till.integer(3), 2000)]
      const saleAnswer = await till.byManager('POST /sales', { party_id, misc, paid: 0, below_cost_ok: true })
      // Returning nothing keeps a refused sale from counting as a success. Otherwise the answer to
      // the purchase decides.
      if (saleAnswer.status >= 400) return
      const purchaseLines = [itemLine(item, till.integer(6), till.amount(400))]
      return till.byManager('POST /purchases', { kind: 'supplier', party_id, misc: purchaseLines, paid: 0 })
    },
  ],
  'item edited': [
    1,
    async (till) => {
      // The category is derived from the name, so that the item called Watch remains one that
      // 'piece made a unit' can find.
      const { id, name } = await till.pickItem()
      const category = name === 'Watch' ? 'watch' : 'cable'
      const terms = { tax_rate: till.pick([null, 5]), warranty_days: till.pick([0, 30]) }
      return till.byManager('PATCH /accessories/:id', {
        id,
        name,
        category,
        price: till.amount(1500),
        ...terms,
      })
    },
  ],
  'item deleted': [
    1,
    async (till) => till.byManager('DELETE /accessories/:id', { id: (await till.pickItem()).id }),
  ],
  'count adjusted': [
    4,
    async (till) => {
      const answer = await till.byManager('POST /accessories/:id/adjust', {
        id: (await till.pickItem()).id,
        qty_delta: till.integer(5) * till.pick([1, -1]),
        unit_cost: till.pick([null, 0, till.amount(400)]),
        note: 'counted',
      })
      // Looks up the newest adjustment when it is called, so it must run before anybody adjusts
      // another item in this branch.
      const undo = async () =>
        till.byManager('POST /accessories/:id/movements/:movement_id/undo', {
          ...(await till.list(adjustmentsSql(till))).at(-1),
          reason,
        })
      return { ...answer, undo }
    },
  ],
  'adjustment undone': [
    2,
    async (till) => {
      // Without an adjustment to undo, the deed returns nothing and the simulation moves on.
      const adjustment = await till.pickRow(adjustmentsSql(till))
      return (
        adjustment &&
        till.byManager('POST /accessories/:id/movements/:movement_id/undo', { ...adjustment, reason })
      )
    },
  ],
  'piece made a unit': [
    1,
    async (till) => {
      const item = await till.pickRow(
        sql`select id from item where ${till.inBranchSql} and category = 'watch' order by name, sku`,
      )
      const identity = { ...(await randomPhone(till)), cost_price: 0 }
      const cost = till.pick([null, till.amount(900)])
      return item && till.byManager('POST /devices/from-item/:id', { id: item.id, identity, cost })
    },
  ],
  'pieces reserved': [
    3,
    async (till) =>
      till.byAnybody('POST /accessories/:id/reserve', {
        id: (await till.pickItem()).id,
        party_id: await till.pickParty(),
        qty: till.integer(3),
      }),
  ],
  'pieces released': [
    1,
    async (till) => {
      const reservation = await till.pickRow(
        sql`select id from item_reservation where ${till.inBranchSql} and status = 'open' order by created_at`,
      )
      return reservation && till.byAnybody('POST /accessories/reservations/:id/release', reservation)
    },
  ],
  'valuation changed': [
    2,
    async (till) =>
      till.owner.patch('/shops/current', {
        item_prefs: { valuation: till.pick(['avg', 'fifo']), allow_negative_stock: till.chance(0.5) },
        tax_enabled: till.chance(0.8),
        tax_inclusive: till.chance(0.4),
        phones_tax_at_import: till.chance(0.3),
      }),
  ],
}
