-- Many columns have clearer names since release 2.0.
alter table shop rename column valued_before to earlier_valuation;
alter table sign_in rename column vouches to allows_pin;
alter table sign_in_token rename column replaces to replaced_hash;
alter table sign_in_token rename column opens to linked_url;
alter table attempt rename column counted_for to limit_key;
alter table answered_request rename column fingerprint to request_hash;
alter table catalogue_list rename column fingerprint to lists_hash;
alter table number_series rename column last to last_number;
alter table barcode_series rename column last to last_number;
alter table later_job rename column claim to claim_id;
alter table upload_tally rename column since to started_at;
alter table message_tally rename column since to started_at;
alter table message_channel rename column declared_at to last_reported_at;
alter table assistant_use rename column used to question_count;
alter table message rename column about_id to record_id;
alter table message rename column khata_words to khata_sentence;
alter table message rename column for_owner to owner_only;
alter table message rename column buyer_id to bought_by;
alter table activity rename column made_at to made_offline_at;
alter table party rename column dealt_at to last_dealt_at;
alter table party rename column hidden_at to deleted_at;
alter table item rename column hidden_at to deleted_at;
alter table cash_account rename column hidden_at to deleted_at;
alter table item_batch rename column came_seq to original_seq;
alter table item_movement rename column came_seq to original_seq;
alter table item_movement rename column takings to pieces_by_batch;
alter table item_movement rename column difference_paisa to cost_correction_paisa;
alter table journal_entry rename column cause to reversal_kind;
alter table journal_entry rename column entered_on to first_entered_on;
alter table ledger_day rename column why to reason;
alter table ledger_day rename column live_paisa to live_net_paisa;
alter table payment rename column has_purpose to has_chosen_bills;
alter table day_close rename column later_paisa to after_midnight_paisa;
alter table purchase rename column set_off_paisa to trade_in_paisa;
alter table sale rename column set_off_paisa to trade_in_paisa;
alter table sale rename column is_returned to is_fully_returned;
alter table bill_return rename column kept_paisa to cut_paisa;
alter table bill_return rename column cleared_paisa to cancelled_debt_paisa;
alter table installment_plan rename column rest_paisa to financed_paisa;
alter table repair_job rename column taken_before_paisa to paid_before_reopening_paisa;
alter table lab_trip rename column job_status_before to repair_status_before;
alter table bulk_import rename column rows_in to saved_rows;
alter table bulk_import rename column is_whole to is_complete;
alter table bulk_import rename column run to run_id;
alter table bulk_import rename column moved_at to last_saved_at;
alter table bulk_import_record rename column said to sheet_values;

create or replace function add_to_ledger_day() returns trigger language plpgsql as $$
begin
  insert into ledger_day as kept
  select line.shop_id, part.day, line.account, part.reason, line.cash_account_id, sum(part.debit), sum(part.credit), sum(part.live)
  from added line
  -- The `offset 0` at the end of this subquery makes PostgreSQL find the journal entry by its index.
  cross join lateral (
    select entry.day,
      case when reversal_kind = 'correction' and line.account = 'cash' then replace(line.money_reason, 'reversal_of_', 'correction_of_')
        else coalesce(line.money_reason, line.khata_movement, replace(type, '_void', '')) end as reason, (
      select day from journal_entry first where first.shop_id = entry.shop_id and first.id = entry.reverses_id
    ) as first_day
    from journal_entry entry where entry.shop_id = line.shop_id and entry.id = line.entry_id offset 0
  ) entry
  cross join lateral (values
    (line.day, entry.reason, line.debit_paisa, line.credit_paisa, 0),
    (coalesce(first_day, entry.day), regexp_replace(entry.reason, '^(reversal|correction)_of_', ''), 0, 0, line.debit_paisa - line.credit_paisa)
  ) part (day, reason, debit, credit, live)
  group by 1, 2, 3, 4, 5
  on conflict (shop_id, day, account, reason, cash_account_id) do update set
    debit_paisa = kept.debit_paisa + excluded.debit_paisa,
    credit_paisa = kept.credit_paisa + excluded.credit_paisa,
    live_net_paisa = kept.live_net_paisa + excluded.live_net_paisa;
  return null;
end $$;
