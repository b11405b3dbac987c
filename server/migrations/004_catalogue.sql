-- What phones, tablets, watches and laptops are called. Rows without a shop are built in, the same for every shop:
-- they come from the lists in server/stock/catalogue. `position` is their place there; null once a list has dropped
-- them, and units that were entered under the old name keep it. `key` tells names apart, without case and blanks.

create table brand (
  id uuid primary key default gen_random_uuid(),
  shop_id uuid references shop (id),
  name text not null check (name <> ''),
  name_ur text,
  position int,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored
);
create unique index brand_key on brand (shop_id, key) nulls not distinct;

create table model (
  id uuid primary key default gen_random_uuid(),
  shop_id uuid references shop (id),
  brand_id uuid not null references brand (id),
  -- Null: offered under every category.
  category text check (category in ('phone', 'tablet', 'watch', 'laptop')),
  name text not null check (name <> ''),
  position int,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored
);
create unique index model_key on model (shop_id, brand_id, key) nulls not distinct;
create index model_brand on model (brand_id);

create table storage (
  id uuid primary key default gen_random_uuid(),
  shop_id uuid references shop (id),
  name text not null check (name <> ''),
  gigabytes int not null check (gigabytes > 0),
  position int,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored
);
create unique index storage_key on storage (shop_id, key) nulls not distinct;

create table colour (
  id uuid primary key default gen_random_uuid(),
  shop_id uuid references shop (id),
  name text not null check (name <> ''),
  name_ur text,
  position int,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored
);
create unique index colour_key on colour (shop_id, key) nulls not distinct;

-- The lists that were last read in: they are read again when they have changed.
create table catalogue_list (fingerprint text not null);
