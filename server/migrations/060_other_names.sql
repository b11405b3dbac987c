-- The owner's security list shows what got another name, and what was dated back.

-- What it was called or whose it was, and what it is now: a bill's khata, an expense's kind.
alter table activity add column was text;
alter table activity add column becomes text;
create index activity_renamed on activity (shop_id, at) where was is not null;

-- The day on which a new record counts, where that is before the day of its entry.
alter table activity add column counts_on date;
create index activity_dated_back on activity (shop_id, at) where counts_on is not null;

-- A bill is listed on the day on which it was entered. Few count on another one; days are those of Pakistan, as `dayOf` has them.
create index sale_dated_back on sale (shop_id, created_at)
  where day <> (created_at at time zone 'UTC' + interval '300 minutes')::date;
create index item_price_lowest on item_price_change (shop_id, at) where field = 'min_price';
create index item_movement_opening on item_movement (shop_id, day) where document_type = 'opening_stock';
create index device_event_corrected on device_event (shop_id, day) where type = 'corrected';
