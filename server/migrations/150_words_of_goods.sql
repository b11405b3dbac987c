-- Converts the names of goods to the form in which they are compared. It must match `goodsText` in contract/search.ts, and a test
-- compares the two.
create function goods_text(words text) returns text language sql immutable return
  regexp_replace(regexp_replace(regexp_replace(
    ' ' || folded(regexp_replace(regexp_replace(words, '(\d),(?=\d{3})', '\1', 'g'), '\+(?!\d)', 'plus', 'g')),
    ' +(?!\d)', '', 'g'),
    '([^\d ])(?=\d)', '\1 ', 'g'),
    ' (\d+)([gt]b)', E'\n\\1 \\2', 'g');
create function goods_mark(value text) returns text language sql immutable return '#' || replace(upper(value), '_', '#');

-- The text in which typed words are searched: the goods' own name, a tab, and the other details that a row shows.
alter table brand
  add column words text not null generated always as (goods_text(name || ' ' || coalesce(name_ur, ''))) stored;
alter table model
  add column words text not null generated always as (goods_text(name)) stored;
alter table item
  add column words text not null generated always as (
    goods_text(name || ' ' || coalesce(variant, '') || ' ' || coalesce(brand, '') || ' ' || coalesce(name_ur, '')) || E'\t'
    || goods_text(
      coalesce(color, '') || ' ' || coalesce(size, '') || ' ' || coalesce(capacity, '') || ' ' || coalesce(connector, '') || ' '
        || coalesce(wattage || 'w', '') || ' ' || coalesce(compatible, '') || ' ' || coalesce(location, '') || ' '
        || replace(category, '_', ' ')
    )
  ) stored;
alter table repair_job
  add column words text not null generated always as (
    goods_text(device_desc) || E'\t' || goods_text(coalesce(fault_text, ''))
  ) stored;

-- The text in which a search looks for a unit. It contains names from other tables, so triggers must keep it up to date.
create function unit_words(unit device) returns text language sql stable as $$
  select goods_text(concat_ws(' ', brand.name, model.name, storage.name, colour.name)) || E'\t'
    || goods_text(concat_ws(' ', brand.name_ur, colour.name_ur, unit.ram_gb || 'GB', unit.size_mm || 'mm', unit.specs ->> 'cpu',
      unit.specs ->> 'cpu_gen', unit.specs ->> 'storage_type', unit.specs ->> 'storage2', unit.specs ->> 'gpu', unit.region_code,
      unit.location))
    || goods_mark(unit.category) || goods_mark(unit.condition) || goods_mark(unit.pta_status)
  from brand join model on model.id = unit.model_id
  left join storage on storage.id = unit.storage_id left join colour on colour.id = unit.colour_id
  where brand.id = unit.brand_id
$$;
alter table device add column words text;
-- Rewrite the whole table in one statement, because updating the rows would take three times as long.
alter table device alter column words type text using unit_words(device), alter column words set not null;

create function keep_unit_words() returns trigger language plpgsql as $$
begin
  new.words := unit_words(new);
  return new;
end $$;
create trigger device_named before insert on device for each row execute function keep_unit_words();
create trigger device_renamed before update on device for each row
  when (
    (old.category, old.brand_id, old.model_id, old.storage_id, old.colour_id, old.ram_gb, old.size_mm, old.specs, old.region_code,
      old.location, old.condition, old.pta_status)
    is distinct from
    (new.category, new.brand_id, new.model_id, new.storage_id, new.colour_id, new.ram_gb, new.size_mm, new.specs, new.region_code,
      new.location, new.condition, new.pta_status)
  )
  execute function keep_unit_words();

create function rename_units() returns trigger language plpgsql as $$
begin
  update device set words = unit_words(device)
  where new.id in (brand_id, model_id, storage_id, colour_id) and (new.shop_id is null or shop_id = new.shop_id);
  return null;
end $$;
create trigger brand_renamed after update on brand for each row
  when ((old.name, old.name_ur) is distinct from (new.name, new.name_ur)) execute function rename_units();
create trigger model_renamed after update on model for each row
  when (old.name <> new.name) execute function rename_units();
create trigger storage_renamed after update on storage for each row
  when (old.name <> new.name) execute function rename_units();
create trigger colour_renamed after update on colour for each row
  when ((old.name, old.name_ur) is distinct from (new.name, new.name_ur)) execute function rename_units();
