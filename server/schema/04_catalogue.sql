-- The names of phones, tablets, watches and laptops. Rows without a shop are built in, from the lists in server/catalogue/lists.
-- `position` is the place in the list. Null: the name was removed from the list.

-- The form in which the names of goods are compared. It must match `normalizeGoodsText` in contract/search.ts; a test compares the two.
create function goods_text(words text) returns text language sql immutable return
  regexp_replace(regexp_replace(regexp_replace(regexp_replace(
    ' ' || folded(regexp_replace(regexp_replace(words, '(\d),(?=\d{3})', '\1', 'g'), '\+(?!\d)', 'plus', 'g')),
    '(\d) ?([gt]b)', E'\\1\n\\2', 'g'),
    ' +(?!\d)', '', 'g'),
    '([^\d ])(?=\d)', '\1 ', 'g'),
    ' (\d+)\n', E'\n\\1 ', 'g');
create function goods_mark(value text) returns text language sql immutable return '#' || replace(upper(value), '_', '#');

create table brand (
  id uuid primary key default gen_random_uuid(),
  shop_id uuid references shop (id),
  name text not null check (name <> ''),
  name_ur text,
  position int,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored,
  -- The text in which typed words are searched: the goods' own name, a tab, and the other details that a row shows.
  words text not null generated always as (goods_text(name || ' ' || coalesce(name_ur, ''))) stored
);
create unique index brand_key on brand (shop_id, key) nulls not distinct;

create table model (
  id uuid primary key default gen_random_uuid(),
  shop_id uuid references shop (id),
  brand_id uuid not null references brand (id),
  -- Null: the model is offered in every category.
  category text check (category in ('phone', 'tablet', 'watch', 'laptop')),
  name text not null check (name <> ''),
  position int,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored,
  words text not null generated always as (goods_text(name)) stored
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

-- The hash of the built-in lists of models, storage sizes and colours that the server has saved in the tables above. If a new
-- release changes the lists, the server saves them again.
create table catalogue_list (lists_hash text not null);
