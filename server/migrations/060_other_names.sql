-- The owner's security list shows renamed and backdated records. This migration stores what the list needs.

-- The name before and after a change: if a record was renamed, if a bill was moved to another party, or if an expense got another
-- category.
alter table activity add column was text;
alter table activity add column becomes text;
create index activity_renamed on activity (shop_id, at) where was is not null;

-- The day on which a backdated record counts. Null: it isn't backdated.
alter table activity add column counts_on date;
create index activity_dated_back on activity (shop_id, at) where counts_on is not null;

-- For finding the few bills that count on another day than the one on which they were entered.
create index sale_dated_back on sale (shop_id, created_at)
  where day <> (created_at at time zone 'UTC' + interval '300 minutes')::date;
create index item_price_lowest on item_price_change (shop_id, at) where field = 'min_price';
create index item_movement_opening on item_movement (shop_id, day) where document_type = 'opening_stock';
create index device_event_corrected on device_event (shop_id, day) where type = 'corrected';
