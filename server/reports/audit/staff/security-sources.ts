/*
 * Writes the SQL that finds security records and runs none of it: a call with a shop and a period
 * returns one query for each kind. The queries read very different tables, but they pass their
 * select list through one function that gives them the same columns, so they can be joined by
 * union all. Helpers inside the main function hold the shop and the period and write the parts
 * that recur, such as names, links and voided papers. Two sorts of SQL meet here: tagged
 * fragments, which carry the shop and the period, and plain strings, which are put in as code.
 */
import { toPaisa } from '../../../../contract/money.ts'
import type { SecurityKind } from '../../../../contract/reports/audit-staff.ts'
import { dealerKinds } from '../../../../contract/trade/values.ts'
import { isByHand } from '../../../accessories/adjustments.ts'
import { itemLabel } from '../../../accessories/item-sql.ts'
import { joinSql, rawSql, type Sql, sql } from '../../../core/database/database.ts'
import { dayOf } from '../../../core/periods.ts'
import { drawerDifferencePaisa } from '../../../money/day-close.ts'
import { unitLabel } from '../../../stock/unit-sql.ts'
import { pricedBy } from '../../../trade/bill-sql.ts'
import { lineProfitPaisa } from '../../figures/by-bill.ts'
import { happenedIn, type Period, within } from '../../figures/periods.ts'

/*
 * Where the security list finds its records. Nothing is written for it: it reads what bills, units, the ledger and the
 * activity log keep anyway. Each counts when it was entered or done, however old its record or the date on it.
 */

/** For each kind a query of `user_id`, `at` and the other fields of `columns`. */
export function securitySources(shop: string, period: Period): Record<SecurityKind, Sql> {
  // Gives label, reference and link of a unit at once, to be spread into a list of columns. The id
  // is an SQL expression such as event.device_id and not a value. It should name its table: it
  // lands inside a subquery on device, where a bare id would mean the device's own, and the
  // condition would hold for each unit of the shop.
  const ofUnit = (id: string) => ({
    label: sql`(select ${unitLabel} from device where shop_id = ${shop} and id = ${rawSql(id)})`,
    ref: sql`(select imei1 from device where shop_id = ${shop} and id = ${rawSql(id)})`,
    link: link('device', id),
  })
  // Here too the id is an expression, which must be qualified if party has a column of that name.
  // The subquery gives null for a paper without a party, so several callers wrap it in coalesce
  // with the paper's number, and a bill without a customer is listed by its number.
  const partyName = (id: string) =>
    sql`(select name from party where shop_id = ${shop} and id = ${rawSql(id)})`

  // True if the bill counts on another day than the one on which it was entered, whether earlier
  // or later. It names the table as sale, so it works only in a query that reads sale under that
  // name.
  const isDatedBack = sql`sale.day <> ${dayOf(sql`sale.created_at`)}`
  // The discounts ask for the bill's day or a differing day, and for this on top. Take a period
  // from the 8th to the 14th. A bill entered on the 10th and dated the 2nd fails the test by day
  // but gets in as dated back; one dated the 10th and entered on the 20th is dropped by this
  // condition. The lines of bills work alike: their second branch leaves out days within the
  // period, or union all would bring a line twice, and the time of entry is tested afterwards.
  const wasEntered = happenedIn(period, 'created_at')
  // Nearly all are those of the period's own days.
  const enteredLines = sql`(
    select * from sale_line where shop_id = ${shop} and ${within(period)}
    union all
    select line.* from sale join sale_line line on line.shop_id = sale.shop_id and line.sale_id = sale.id
    where sale.shop_id = ${shop} and ${isDatedBack} and ${happenedIn(period, 'sale.created_at')} and not (${within(period, 'sale.day')})
  )`
  // A lot of fifty phones that went for less is one deed.
  const soldLines = (fields: Fields, where: Sql) => sql`
    select ${columns({
      label: `case when count(*) > 1 then count(*) || ' × ' else '' end || label`,
      ...Object.fromEntries(['ref', 'before', 'after', 'approved_by'].map((name) => [name, name])),
      amount_paisa: 'sum(amount_paisa)',
      link: 'min(link::text)',
    })} from (select ${columns({
      label: 'line.label',
      ref: 'sale.no',
      approved_by: '(select name from app_user where id = sale.approved_by)',
      link: link('invoice', 'line.sale_id'),
      ...fields,
    })}
    from ${enteredLines} line
    cross join lateral (
      select ${pricedBy} as user_id, created_at as at, no, approved_by from sale where shop_id = line.shop_id and id = line.sale_id offset 0
    ) sale
    where not is_void and ${where} and ${happenedIn(period, 'sale.at')}) line
    group by user_id, at, label, ref, before, after, approved_by`

  // An edit sets the new paper's amount beside the old one's: of a bill the total or, where that stayed, what was paid. If it is
  // somebody else's now, counts on another day or has other goods, that stands there, and the difference beside it.
  const voided = (table: string, type: string, total: string, paid = total) => {
    // Picks the figure in which the two papers differ. If a bill stays at 5,000 but what was paid
    // goes from 2,000 to 5,000, it gives 2,000 and 5,000. If the total itself changes, it gives
    // the totals. Without a next paper the comparison is null, so the case falls to else and takes
    // the total. A payment passes no separate paid column, and both branches then read the same
    // one.
    const amount = (one: string) =>
      `case when next.${total} = paper.${total} then ${one}.${paid} else ${one}.${total} end`
    // For bills both texts of the goods are read from the replacing paper, which keeps what was
    // there before and after. A payment has no goods, and the two nulls switch that part of the
    // comparison off.
    const goods =
      type === 'payment'
        ? { paper: 'null', next: 'null' }
        : { paper: 'next.goods_before', next: 'next.goods_after' }
    // Describes one side of an edit by party, day and goods, and mentions just those that differ.
    // A case that doesn't apply is null, which concat_ws skips, and nullif turns the empty text of
    // an edit with no such difference into null. The party is compared with is distinct from,
    // because <> gives null when one side has no party, and a customer added later would go
    // unnoticed. The tests are the same for both sides and a dash fills a gap, so the parts stand
    // in the same order: a bill that got Ali as its customer reads "—" before and "Ali" after.
    const otherwise = (
      one: 'paper' | 'next',
    ) => sql`case when next.id is not null then nullif(concat_ws(' · ',
      case when next.party_id is distinct from paper.party_id then coalesce(${partyName(`${one}.party_id`)}, '—') end,
      case when next.day <> paper.day then ${rawSql(dayFirst(`${one}.day`))} end,
      case when coalesce(${rawSql(goods.paper)}, ${rawSql(goods.next)}) is not null then coalesce(${rawSql(goods[one])}, '—') end
    ), '') end`
    // The left join keeps papers that were voided and not replaced; for these before, was and
    // becomes are null. The amount is the new figure less the old one, with 0 for a missing
    // successor: a cancelled bill of 3,000 counts as -3,000, and one corrected to 2,600 as -400.
    // The period is tested against the moment of voiding, so an old bill voided today belongs to
    // today. Two papers that replaced the same one would give two rows.
    return sql`
      select ${columns({
        user_id: 'paper.voided_by',
        at: 'paper.voided_at',
        label: sql`coalesce(${partyName('paper.party_id')}, paper.no)`,
        ref: 'paper.no',
        before: `case when next.id is not null then rupees(${amount('paper')}) end`,
        after: `rupees(${amount('next')})`,
        was: otherwise('paper'),
        becomes: otherwise('next'),
        reason: 'paper.void_reason',
        amount_paisa: `coalesce(${amount('next')}, 0) - ${amount('paper')}`,
        link: link(type, 'paper.id'),
      })}
      from ${rawSql(table)} paper
      left join ${rawSql(table)} next on next.shop_id = paper.shop_id and next.replaces_id = paper.id
      where paper.shop_id = ${shop} and ${happenedIn(period, 'paper.voided_at')}`
  }

  // Reads the lines of one journal entry. The outer query must call its entry by the name entry,
  // even where that is a subquery. The first argument has to be an aggregate, because a subquery
  // in this place may return no more than one row, while an entry has several lines. The reversals
  // use it inside a window sum: PostgreSQL computes that before distinct on drops rows, so the one
  // row kept for a document and moment carries the amount of all the entries written together.
  const ofEntry = (what: string, where = 'true') => sql`(
    select ${rawSql(what)} from journal_line line
    where line.shop_id = entry.shop_id and line.entry_id = entry.id and ${rawSql(where)}
  )`
  // Who is debited comes last: money goes from the first to the second.
  const accountsOfEntry = ofEntry(
    `string_agg((select name from cash_account where shop_id = line.shop_id and id = cash_account_id), ' → ' order by debit_paisa)`,
  )

  /** Of a money account: each change of its opening balance posts the difference. */
  const openedWith = (until: '<' | '<=') => `(
    select rupees(sum(debit_paisa - credit_paisa)) from journal_entry part
    join journal_line line on line.shop_id = part.shop_id and line.entry_id = part.id and account = 'cash'
    where part.shop_id = entry.shop_id and part.document_id = entry.document_id and part.written_at ${until} entry.written_at
  )`

  /** What an entry of the activity log is about: its screen, and what the shop calls it. */
  const paperOfEntry = sql`case when paper_id is not null then json_build_object('type', entity, 'id', paper_id) end`
  // Tries paper_id as an expense, then as a repair job, and falls back on the logged reference. It
  // doesn't look at the entity: a lookup that finds no row gives null, and coalesce moves on. A
  // paper that is found ends the search even if its parts are empty, since concat_ws then returns
  // an empty text and not null. The names paper_id and ref are unqualified, so the query around it
  // has to read them from activity.
  const nameOfEntry = sql`coalesce((
    select concat_ws(' · ', (select name from expense_category where id = category_id), description) from expense
    where shop_id = ${shop} and id = paper_id
  ), (
    select concat_ws(' · ', ${partyName('job.party_id')}, device_desc) from repair_job job where job.shop_id = ${shop} and job.id = paper_id
  ), ref)`

  /** Of a group: the name of the one that it is about, or of the first and the last. */
  const firstAndLast = (name: string) => `concat_ws(' … ', min(${name}), nullif(max(${name}), min(${name})))`

  // For records that the activity log holds completely. The condition stands in parentheses
  // because some callers pass one with or; without them its second half would escape the tests of
  // shop and period and bring in other shops' entries. The given fields are spread first, so a
  // caller can add an amount or a figure but can't replace the label or the logged action.
  const logged = (where: string, fields: Fields = {}) => sql`
    select ${columns({
      ...fields,
      label: `coalesce(ref, '')`,
      logged: `json_build_object('action', action, 'entity', entity)`,
    })}
    from activity where shop_id = ${shop} and ${happenedIn(period, 'at')} and (${rawSql(where)})`

  // A difference in amount_paisa is mostly the new figure less the old: two pieces asked at 1,000
  // and sold at 900 give (900 - 1,000) × 2 = -200. A discount is negative for the same reason. The
  // expected figure of a drawer is worked back from its difference: 9,800 counted with -200 means
  // 10,000 expected, and a difference under 100 rupees is left out. Where a kind has several
  // sources, they are joined by union all, so equal records stay separate rows. Some sources test
  // a day and others a moment, so the two period helpers can't be exchanged.
  return {
    asking_changed: sql`
      select ${columns({
        ...ofUnit('event.device_id'),
        before: `data ->> 'from'`,
        after: `data ->> 'to'`,
        reason: `data ->> 'reason'`,
        approved_by: `data ->> 'approved_by'`,
        amount_paisa: `((data ->> 'to')::numeric - (data ->> 'from')::numeric) * 100`,
      })}
      from device_event event where shop_id = ${shop} and ${within(period)} and type = 'price_changed' and not reversed
      union all
      select ${columns({
        at: 'max(at)',
        label: firstAndLast('item.name'),
        ref: `case when count(*) = 1 then min(item.sku) end`,
        before: 'case when count(*) = 1 then rupees(min(old_paisa)) end',
        after: 'case when count(*) = 1 then rupees(min(coalesce(new_paisa, 0))) end',
        amount_paisa: 'sum(coalesce(new_paisa, 0) - old_paisa)',
      })}
      from item_price_change change
      join (select id, shop_id, sku, ${itemLabel} as name from item) item on item.shop_id = change.shop_id and item.id = item_id
      where change.shop_id = ${shop} and field = 'min_price' and old_paisa is not null and ${happenedIn(period, 'at')}
      group by user_id, at`,

    // Of a repair the whole bill, beside what its parts may go for, or cost.
    below_asking: sql`
      ${soldLines(
        {
          before: 'rupees(asking_paisa)',
          after: 'rupees(unit_price_paisa)',
          amount_paisa: '(unit_price_paisa - asking_paisa) * qty',
        },
        sql`unit_price_paisa < asking_paisa`,
      )}
      union all
      select ${columns({
        label: nameOfEntry,
        ref: 'ref',
        before: 'rupees(before_paisa)',
        after: 'rupees(amount_paisa)',
        user_id: 'coalesce(of_user_id, user_id)',
        approved_by:
          'case when of_user_id is not null then (select name from app_user where id = user_id) end',
        amount_paisa: 'amount_paisa - before_paisa',
        link: paperOfEntry,
      })}
      from activity
      where shop_id = ${shop} and ${happenedIn(period, 'at')} and action = 'approve' and before_paisa is not null`,

    below_cost: sql`
      ${soldLines(
        {
          before: 'rupees(cost_paisa)',
          after: 'rupees(net_total_paisa - tax_paisa)',
          amount_paisa: lineProfitPaisa,
        },
        sql`${lineProfitPaisa} < 0`,
      )}
      union all
      select ${columns({
        user_id: 'given.user_id',
        at: 'given.at',
        label: 'device_desc',
        ref: 'no',
        before: 'rupees(parts_cost_paisa)',
        after: 'rupees(total_paisa)',
        approved_by: `(
          select name from activity agreed join app_user on app_user.id = agreed.user_id
          where agreed.shop_id = repair_job.shop_id and paper_id = repair_job.id and action = 'approve' and of_user_id = given.user_id
          order by agreed.at desc limit 1
        )`,
        amount_paisa: 'total_paisa - parts_cost_paisa',
        link: link('repair', 'repair_job.id'),
      })}
      from repair_job cross join lateral (
        select log.user_id, log.at from repair_log log
        where log.shop_id = repair_job.shop_id and job_id = repair_job.id and to_status = 'delivered' order by seq desc limit 1
      ) given
      where shop_id = ${shop} and ${within(period, 'closed_on')} and status = 'delivered' and party_id is not null
        and total_paisa < parts_cost_paisa`,

    discount: sql`
      select ${columns({
        user_id: pricedBy,
        label: sql`coalesce(${partyName('sale.party_id')}, no)`,
        ref: 'no',
        before: 'rupees(subtotal_paisa)',
        after: 'rupees(subtotal_paisa - discount_paisa)',
        approved_by: '(select name from app_user where id = sale.approved_by)',
        amount_paisa: '-discount_paisa',
        link: link('invoice', 'id'),
      })}
      from sale
      where shop_id = ${shop} and (${within(period)} or (${isDatedBack} and ${wasEntered})) and ${wasEntered} and discount_paisa > 0`,

    sent_back: sql`
      select ${columns({
        user_id: 'back.user_id',
        at: 'back.at',
        label: partyName('back.party_id'),
        ref: 'back.no',
        before: 'rupees(back.amount_paisa)',
        after: 'rupees(back.amount_paisa - to_khata_paisa + cleared_paisa)',
        reason: 'back.reason',
        amount_paisa: 'cleared_paisa - to_khata_paisa',
        link: link('party', 'back.party_id'),
      })}
      from bill_return back join purchase on purchase.shop_id = back.shop_id and purchase.id = purchase_id
      where back.shop_id = ${shop} and ${within(period, 'back.day')} and back.voided_at is null
        and to_khata_paisa > cleared_paisa and (
          purchase.kind <> all(${dealerKinds}::text[])
          -- Anybody can be entered as a dealer. One whom the shop knows had sold it something before.
          or not exists (
            select from purchase other
            where other.shop_id = purchase.shop_id and other.party_id = purchase.party_id and other.created_at < purchase.created_at and other.voided_at is null
          )
        )`,

    void: sql`
      ${voided('sale', 'invoice', 'total_paisa', 'paid_paisa')}
      union all ${voided('purchase', 'purchase', 'total_paisa', 'paid_paisa')}
      union all ${voided('payment', 'payment', 'amount_paisa')}`,

    // Undoing a repair reverses its advance, its parts and its labs at once: one deed, one row. A return is worth what the goods
    // were sold or bought for: its entry books their cost too. A corrected amount is a row too.
    reversal: sql`
      select ${columns({
        label: nameOfEntry,
        ref: 'ref',
        before: 'rupees(before_paisa)',
        after: 'rupees(amount_paisa)',
        // Money spent, but of a repair money to be had.
        amount_paisa: `(before_paisa - amount_paisa) * case entity when 'repair' then -1 else 1 end`,
        link: paperOfEntry,
      })}
      from activity where shop_id = ${shop} and ${happenedIn(period, 'at')} and before_paisa <> amount_paisa and action <> 'approve'
      union all
      select ${columns({
        at: 'written_at',
        label: sql`coalesce(${partyName('entry.party_id')}, memo, document_no, ${accountsOfEntry}, (
          select ${unitLabel} from device where shop_id = ${shop} and id = ${ofEntry('min(device_id::text)::uuid')}
        ), '')`,
        ref: 'document_no',
        before: sql`(select rupees(refund_paisa) from bill_return where shop_id = ${shop} and cause = 'correction' and id = document_id)`,
        after: sql`(select rupees(refund_paisa) from bill_return where shop_id = ${shop} and cause = 'correction' and replaces_id = document_id)`,
        reason: 'reason',
        amount_paisa:
          'coalesce((select amount_paisa from bill_return where shop_id = entry.shop_id and id = document_id), paisa)',
        link: `case when type = 'expense' then ${link('expense', 'document_id')}
          when party_id is not null then ${link('party', 'party_id')} end`,
      })}
      from (
        select distinct on (document_id, written_at) *,
          sum(${ofEntry('sum(debit_paisa)', `day = entry.day`)}) over (partition by document_id, written_at) as paisa
        from journal_entry entry
        where shop_id = ${shop} and ${happenedIn(period, 'written_at')} and reverses_id is not null
          and type not in ('invoice_void', 'purchase_void', 'payment', 'lending') and (type, cause) <> ('expense', 'correction')
        order by document_id, written_at, id
      ) entry`,

    renamed: sql`
      select ${columns({
        label: nameOfEntry,
        ref: 'ref',
        was: 'was',
        becomes: 'becomes',
        amount_paisa: 'amount_paisa',
        link: paperOfEntry,
      })}
      from activity where shop_id = ${shop} and ${happenedIn(period, 'at')} and was is not null
      union all
      select ${columns({
        ...ofUnit('event.device_id'),
        was: `data ->> 'from'`,
        becomes: `coalesce(data ->> 'to', '—')`,
        reason: `data ->> 'reason'`,
        // By it two phones that changed names are told apart.
        amount_paisa: sql`(select asking_paisa from device where shop_id = ${shop} and id = event.device_id)`,
      })}
      from device_event event
      where shop_id = ${shop} and ${within(period)} and type = 'corrected' and not reversed
        and data ->> 'field' in ('model', 'imei1', 'imei2') and data ->> 'from' is not null`,

    // What a phone kept overnight is one row for each kind of record: the day's figures that the owner knows have changed.
    dated_back: sql`
      select ${columns({
        label: 'ref',
        was: dayFirst('entered_on'),
        becomes: dayFirst('counts_on'),
        amount_paisa: 'amount_paisa',
        link: paperOfEntry,
      })}
      from (
        select user_id, max(at) as at, entity, case when count(*) = 1 then min(paper_id::text)::uuid end as paper_id, ${rawSql(firstAndLast('ref'))} as ref, ${dayOf(sql`at`)} as entered_on, counts_on,
          sum(amount_paisa) as amount_paisa
        from activity where shop_id = ${shop} and ${happenedIn(period, 'at')} and counts_on is not null
        group by user_id, entity, ${dayOf(sql`at`)}, counts_on
      ) entry`,

    stock_adjust: sql`
      select ${columns({
        label: sql`(select concat_ws(' ', name, variant) from item where shop_id = ${shop} and id = item_id)`,
        ref: sql`(select sku from item where shop_id = ${shop} and id = item_id)`,
        before: 'qty_after - qty_delta',
        after: 'qty_after',
        reason: 'note',
        amount_paisa: 'value_paisa',
      })}
      from item_movement movement where shop_id = ${shop} and ${within(period)} and ${isByHand}
      union all
      select ${columns({
        ...ofUnit('event.device_id'),
        before: '1',
        after: '0',
        reason: `data ->> 'note'`,
        amount_paisa: '-amount_paisa',
      })}
      from device_event event
      where shop_id = ${shop} and ${within(period)} and from_status <> to_status and type = 'used_for_parts'
      union all
      select ${columns({
        at: 'max(at)',
        label: firstAndLast('name'),
        before: '0',
        after: 'sum(pieces)',
        amount_paisa: 'sum(paisa)',
      })}
      from (
        select user_id, at, (select ${itemLabel} from item where shop_id = ${shop} and id = item_id) as name, qty_delta as pieces,
          value_paisa as paisa
        from item_movement where shop_id = ${shop} and ${within(period)} and document_type = 'opening_stock'
        union all
        select user_id, at, ${ofUnit('event.device_id').label}, 1, amount_paisa
        from device_event event
        where shop_id = ${shop} and ${within(period)} and from_status <> to_status and document_type = 'opening_stock'
          and type = 'purchased'
      ) opening
      -- The many rows of a sheet are one deed.
      group by user_id, date_trunc('minute', at)
      union all
      -- A piece that became a unit, where that costs another amount: both in rupees.
      select ${columns({
        ...ofUnit('event.device_id'),
        user_id: 'event.user_id',
        at: 'event.at',
        before: 'rupees(-value_paisa)',
        after: 'rupees(amount_paisa)',
        reason: `data ->> 'note'`,
        amount_paisa: 'amount_paisa + value_paisa',
      })}
      from device_event event
      join item_movement piece on piece.shop_id = event.shop_id and piece.document_id = event.document_id
      where event.shop_id = ${shop} and ${within(period, 'event.day')} and from_status <> to_status and type = 'purchased'
        and event.document_type = 'other' and amount_paisa <> -value_paisa
      union all
      -- Parts for a unit of the shop's own are nobody's bill: one that costs more than is asked for it by now will bring a loss.
      select ${columns({
        ...ofUnit('repaired.device_id'),
        before: 'rupees(cost_paisa)',
        after: 'rupees(cost_paisa + amount_paisa)',
        reason: 'document_no',
        amount_paisa: 'asking_paisa - cost_paisa - amount_paisa',
      })}
      from (
        select event.*, (before ->> 'cost_paisa')::bigint as cost_paisa, coalesce((
          select later.before ->> 'asking_paisa' from device_event later
          where later.shop_id = event.shop_id and later.device_id = event.device_id and later.seq > event.seq and later.before ? 'asking_paisa'
          order by seq limit 1
        )::bigint, (select asking_paisa from device where shop_id = ${shop} and id = event.device_id)) as asking_paisa
        from device_event event
        where shop_id = ${shop} and ${within(period)} and from_status <> to_status and type = 'repair_returned'
          and not reversed and amount_paisa > 0
      ) repaired
      where cost_paisa + amount_paisa > asking_paisa`,

    opening_balance: sql`
      select ${columns({
        at: 'written_at',
        label: sql`coalesce(${partyName('entry.party_id')}, ${accountsOfEntry}, '')`,
        ref: 'document_no',
        before: openedWith('<'),
        after: openedWith('<='),
        reason: 'memo',
        amount_paisa: ofEntry('sum(debit_paisa - credit_paisa)', `account in ('people', 'cash')`),
        link: `case when party_id is not null then ${link('party', 'party_id')} end`,
      })}
      from journal_entry entry
      where shop_id = ${shop} and type = 'opening_balance' and ${happenedIn(period, 'written_at')} and reverses_id is null`,

    bypass: sql`
      select ${columns({ ...ofUnit('skip.device_id'), at: 'entered_at', reason: 'reason' })}
      from id_check_skip skip where shop_id = ${shop} and ${happenedIn(period, 'entered_at')}`,

    pin_wrong: logged(`action = 'pin_wrong'`),

    // Where the owner then typed his PIN for it, the approved price tells it all.
    price_refused: logged(
      `action = 'price_refused' and not exists (
        select from activity agreed
        where agreed.shop_id = activity.shop_id and agreed.paper_id = activity.paper_id and agreed.action = 'approve'
          and agreed.at >= activity.at and agreed.of_user_id is not null and agreed.amount_paisa = activity.amount_paisa
      )`,
      { after: 'rupees(amount_paisa)' },
    ),

    // A cart that was put aside is no record, and cancelled old stock is among the reversals.
    delete: logged(`action = 'delete' and entity not in ('held_sale', 'device', 'shop')`),

    // Who resets his password by a code is not signed in, and so leaves nothing in the activity log.
    security: sql`
      ${logged(`action in ('new_number', 'new_password', 'provider_password', 'provider_pin', 'provider_visit', 'import')
        or (entity = 'shop' and action in ('create', 'delete', 'restore'))`)}
      union all
      select ${columns({
        label: '(select name from app_user where id = user_id)',
        logged: `json_build_object('action', 'new_password', 'entity', 'user')`,
      })}
      from credential_event join shop_member using (user_id)
      where shop_id = ${shop} and ${happenedIn(period, 'at')} and kind = 'password' and by_kind = 'code'
      union all
      -- What somebody sent in another's name: beside its number stands whose it is.
      select ${columns({
        label: `concat_ws(' · ', ref, (select name from app_user where id = of_user_id))`,
        amount_paisa: 'amount_paisa',
        logged: `json_build_object('action', action, 'entity', entity)`,
      })}
      from activity where shop_id = ${shop} and ${happenedIn(period, 'at')} and action = 'send' and entity <> 'day_report'`,

    transfer: sql`
      select ${columns({
        label: accountsOfEntry,
        ref: 'document_no',
        reason: 'memo',
        amount_paisa: ofEntry('sum(debit_paisa)'),
      })}
      from journal_entry entry where shop_id = ${shop} and type = 'transfer' and ${within(period)} and reverses_id is null`,

    // Small change is never right to the rupee, and no news.
    drawer: sql`
      select ${columns({
        label: `''`,
        before: 'rupees(counted_paisa - difference)',
        after: 'rupees(counted_paisa)',
        amount_paisa: 'difference',
      })}
      from day_close, lateral (select ${rawSql(drawerDifferencePaisa)} as difference) drawer
      where shop_id = ${shop} and ${within(period)} and abs(difference) >= ${toPaisa(100)}`,
  }
}

/**
 * The order of these keys is the order of the columns in each query. It matters because union all
 * matches columns by position and not by name. The types matter too: an empty column is cast like
 * a filled one, so a source that has no reason still yields a text column. A field added here
 * appears at once in the queries built by columns, as null until a source fills it.
 */
const fieldTypes = {
  user_id: 'uuid',
  at: 'timestamptz',
  label: 'text',
  ref: 'text',
  before: 'float8',
  after: 'float8',
  // In their place where no figure has changed.
  was: 'text',
  becomes: 'text',
  reason: 'text',
  approved_by: 'text',
  amount_paisa: 'bigint',
  link: 'json',
  logged: 'json',
}

/** SQL for each field. A text here is SQL written in this file, never a value. */
type Fields = Partial<Record<keyof typeof fieldTypes, Sql | string>>

/** The same columns for every source. Who and when are the table's own unless named; all else is empty. */
function columns(given: Fields): Sql {
  // What is given comes last and replaces the defaults. The bare names user_id and at work while
  // one table in the query has them. A join where two tables do has to name its own, as the
  // repairs sold under cost do with given.user_id and given.at.
  const fields: Fields = { user_id: 'user_id', at: 'at', ...given }
  // Goes through the list of types and not through what was given, so callers can write their
  // fields in whatever order they like.
  return joinSql(
    Object.entries(fieldTypes).map(([name, type]) => {
      // The fallback is the word null as SQL text. It takes the same path as other strings and
      // ends up, for example, as (null)::text.
      const field = fields[name as keyof Fields] ?? 'null'
      // The parentheses make the cast apply to the whole expression. Without them total_paisa -
      // parts_cost_paisa would have only its second half cast, and a case expression would depend
      // on where it ends.
      return sql`(${typeof field === 'string' ? rawSql(field) : field})::${rawSql(type)} as ${rawSql(name)}`
    }),
  )
}

/**
 * Returns SQL text and not a formatted day. The fifth of March comes out as 05-03 and the year.
 * Such texts don't sort or compare by time, so comparisons use the dates themselves, as the voided
 * papers do before they call this. A null day stays null.
 */
const dayFirst = (day: string) => `to_char(${day}, 'DD-MM-YYYY')`

/**
 * The type is set between quotes as it stands, so it must be a plain word, while the id is an
 * expression that the database evaluates. A null id still gives an object, which is why the
 * entries that may lack a party put a case around it. PostgreSQL has no min for json, so the
 * grouped sale lines take the link as text, and the cast in columns turns it back.
 */
const link = (type: string, id: string) => `json_build_object('type', '${type}', 'id', ${id})`
