/*
 * Builds the SQL for five kinds of security event about documents, without running it. Each select
 * gets its column list from `eventColumnsSql`, so the columns have the same order and types and
 * the parts can be joined with `union all`. Queries for voided documents share one builder for
 * three tables, while `reversal` and `renamed` each add a second source to the activity log. The
 * keys of the result must be values of `SecurityKind`, which `satisfies` checks.
 */
import type { SecurityKind } from '../../../../../contract/reports/audit-staff.ts'
import { dealerKinds } from '../../../../../contract/trade/values.ts'
import { type Sql, sql } from '../../../../core/database/database.ts'
import { shopDaySql } from '../../../../core/periods.ts'
import { unitLabelSql } from '../../../../stock/unit-sql.ts'
import { dayInPeriodSql, type Period, timestampInPeriodSql } from '../../../figures/periods.ts'
import {
  activityLinkSql,
  activityNameSql,
  entryAccountsSql,
  eventColumnsSql,
  firstAndLastSql,
  formatDaySql,
  fromEntryLinesSql,
  linkSql,
  partyNameSql,
  unitFields,
} from './columns.ts'

/** Documents that were voided or reversed, and documents that were edited to another amount, name or day. */
export function documentQueries(shop: string, period: Period) {
  // For an edited document, show what has changed: the party, the day or the goods, otherwise the amount.
  const voidedDocumentsSql = (table: Sql, type: string, totalColumn: Sql, paidColumn = totalColumn) => {
    // Picks the figure that shows the edit. If the total stayed at 1000 and the paid amount went
    // from 400 to 700, the versions give 400 and 700. If the total changed, both give their total.
    // Without a replacement, the comparison with `next` is null, so the `else` branch applies:
    // `paper` gives its total and `next` gives null. For payments both columns are the same, so
    // the choice makes no difference.
    const amountSql = (version: Sql) =>
      sql`case when next.${totalColumn} = paper.${totalColumn} then ${version}.${paidColumn} else ${version}.${totalColumn} end`
    // For payments, the goods columns must not appear in the query text at all. A plain null takes
    // their place, which `concat_ws` skips.
    const hasGoods = type !== 'payment'
    // Called once for each version with the same conditions, so the parts of `was` and `becomes`
    // match one another in number and order. The dash is needed for this: `concat_ws` drops nulls,
    // and a bill that went from no party to a named one would otherwise lose its first part on one
    // side. `is distinct from` also notices a party that was added or removed, where `<>` would
    // give null. If only the amount changed, the text is empty and `nullif` turns it into null.
    const changedFieldsSql = (
      version: Sql,
      goods: Sql,
    ) => sql`case when next.id is not null then nullif(concat_ws(' · ',
      case when next.party_id is distinct from paper.party_id then coalesce(${partyNameSql(shop, sql`${version}.party_id`)}, '—') end,
      case when next.day <> paper.day then ${formatDaySql(sql`${version}.day`)} end,
      ${hasGoods ? sql`case when coalesce(next.goods_before, next.goods_after) is not null then coalesce(${goods}, '—') end` : sql`null`}
    ), '') end`
    // The left join keeps documents that were voided without a replacement. For those, `before`
    // and `after` are null and the amount is the whole loss: a voided bill of 500 gives 0 - 500 =
    // -500. An edit from 500 to 650 gives 150.
    return sql`
      select ${eventColumnsSql({
        user_id: sql`paper.voided_by`,
        at: sql`paper.voided_at`,
        label: sql`coalesce(${partyNameSql(shop, sql`paper.party_id`)}, paper.no)`,
        ref: sql`paper.no`,
        before: sql`case when next.id is not null then rupees(${amountSql(sql`paper`)}) end`,
        after: sql`rupees(${amountSql(sql`next`)})`,
        was: changedFieldsSql(sql`paper`, sql`next.goods_before`),
        becomes: changedFieldsSql(sql`next`, sql`next.goods_after`),
        reason: sql`paper.void_reason`,
        amount_paisa: sql`coalesce(${amountSql(sql`next`)}, 0) - ${amountSql(sql`paper`)}`,
        link: linkSql(type, sql`paper.id`),
      })}
      from ${table} paper
      left join ${table} next on next.shop_id = paper.shop_id and next.replaces_id = paper.id
      where paper.shop_id = ${shop} and ${timestampInPeriodSql(period, 'paper.voided_at')}`
  }

  // In `sent_back`, a return of 1000 with 300 to khata and 100 cleared shows 800 after and an
  // amount of -200; the condition keeps that amount negative. In `reversal`, a drop from 500 to
  // 300 counts as 200 for an expense but -200 for a repair. Its inner query keeps one entry per
  // document and time, yet `paisa` covers the whole group, because window sums are computed before
  // `distinct on` removes rows. In `dated_back`, records with the same user, entity, entry day and
  // counted day become one row, which has a link only if it stands for a single record.
  return {
    sent_back: sql`
      select ${eventColumnsSql({
        user_id: sql`back.user_id`,
        at: sql`back.at`,
        label: partyNameSql(shop, sql`back.party_id`),
        ref: sql`back.no`,
        before: sql`rupees(back.amount_paisa)`,
        after: sql`rupees(back.amount_paisa - to_khata_paisa + cleared_paisa)`,
        reason: sql`back.reason`,
        amount_paisa: sql`cleared_paisa - to_khata_paisa`,
        link: linkSql('party', sql`back.party_id`),
      })}
      from bill_return back join purchase on purchase.shop_id = back.shop_id and purchase.id = purchase_id
      where back.shop_id = ${shop} and ${dayInPeriodSql(period, 'back.day')} and back.voided_at is null
        and to_khata_paisa > cleared_paisa and (
          purchase.kind <> all(${dealerKinds}::text[])
          -- Include a return to a dealer from whom the shop had never bought before, because he may not be a real dealer.
          or not exists (
            select from purchase other
            where other.shop_id = purchase.shop_id and other.party_id = purchase.party_id and other.created_at < purchase.created_at and other.voided_at is null
          )
        )`,

    void: sql`
      ${voidedDocumentsSql(sql`sale`, 'invoice', sql`total_paisa`, sql`paid_paisa`)}
      union all ${voidedDocumentsSql(sql`purchase`, 'purchase', sql`total_paisa`, sql`paid_paisa`)}
      union all ${voidedDocumentsSql(sql`payment`, 'payment', sql`amount_paisa`)}`,

    // List corrected amounts, voided repairs and other reversed entries.
    reversal: sql`
      select ${eventColumnsSql({
        label: activityNameSql(shop),
        ref: sql`ref`,
        before: sql`rupees(before_paisa)`,
        after: sql`rupees(amount_paisa)`,
        // Positive is good for the shop, for example a lower expense or a higher repair bill.
        amount_paisa: sql`(before_paisa - amount_paisa) * case entity when 'repair' then -1 else 1 end`,
        link: activityLinkSql,
      })}
      from activity where shop_id = ${shop} and ${timestampInPeriodSql(period, 'at')} and before_paisa <> amount_paisa and action <> 'approve'
      union all
      select ${eventColumnsSql({
        at: sql`written_at`,
        label: sql`coalesce(${partyNameSql(shop, sql`entry.party_id`)}, memo, document_no, ${entryAccountsSql}, (
          select ${unitLabelSql} from device where shop_id = ${shop} and id = ${fromEntryLinesSql(sql`min(device_id::text)::uuid`)}
        ), '')`,
        ref: sql`document_no`,
        before: sql`(select rupees(refund_paisa) from bill_return where shop_id = ${shop} and cause = 'correction' and id = document_id)`,
        after: sql`(select rupees(refund_paisa) from bill_return where shop_id = ${shop} and cause = 'correction' and replaces_id = document_id)`,
        reason: sql`reason`,
        amount_paisa: sql`coalesce((select amount_paisa from bill_return where shop_id = entry.shop_id and id = document_id), paisa)`,
        link: sql`case when type = 'expense' then ${linkSql('expense', sql`document_id`)}
          when party_id is not null then ${linkSql('party', sql`party_id`)} end`,
      })}
      from (
        select distinct on (document_id, written_at) *,
          sum(${fromEntryLinesSql(sql`sum(debit_paisa)`, sql`day = entry.day`)}) over (partition by document_id, written_at) as paisa
        from journal_entry entry
        where shop_id = ${shop} and ${timestampInPeriodSql(period, 'written_at')} and reverses_id is not null
          and type not in ('invoice_void', 'purchase_void', 'payment', 'lending') and (type, cause) <> ('expense', 'correction')
        order by document_id, written_at, id
      ) entry`,

    renamed: sql`
      select ${eventColumnsSql({
        label: activityNameSql(shop),
        ref: sql`ref`,
        was: sql`was`,
        becomes: sql`becomes`,
        amount_paisa: sql`amount_paisa`,
        link: activityLinkSql,
      })}
      from activity where shop_id = ${shop} and ${timestampInPeriodSql(period, 'at')} and was is not null
      union all
      select ${eventColumnsSql({
        ...unitFields(shop, sql`event.device_id`),
        was: sql`data ->> 'from'`,
        becomes: sql`coalesce(data ->> 'to', '—')`,
        reason: sql`data ->> 'reason'`,
        // A changed IMEI or model can hide that a cheap and an expensive phone were swapped. The asking price helps the owner to
        // notice this.
        amount_paisa: sql`(select asking_paisa from device where shop_id = ${shop} and id = event.device_id)`,
      })}
      from device_event event
      where shop_id = ${shop} and ${dayInPeriodSql(period)} and type = 'corrected' and not reversed
        and data ->> 'field' in ('model', 'imei1', 'imei2') and data ->> 'from' is not null`,

    // Records that are dated earlier than the day on which they were entered: they change figures that the owner already knows.
    dated_back: sql`
      select ${eventColumnsSql({
        label: sql`ref`,
        was: formatDaySql(sql`entered_on`),
        becomes: formatDaySql(sql`counts_on`),
        amount_paisa: sql`amount_paisa`,
        link: activityLinkSql,
      })}
      from (
        select user_id, max(at) as at, entity, case when count(*) = 1 then min(paper_id::text)::uuid end as paper_id, ${firstAndLastSql(sql`ref`)} as ref, ${shopDaySql(sql`at`)} as entered_on, counts_on,
          sum(amount_paisa) as amount_paisa
        from activity where shop_id = ${shop} and ${timestampInPeriodSql(period, 'at')} and counts_on is not null
        group by user_id, entity, ${shopDaySql(sql`at`)}, counts_on
      ) entry`,
  } satisfies Partial<Record<SecurityKind, Sql>>
}
