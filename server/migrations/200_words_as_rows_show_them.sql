-- A search for "5 GB" must not find "A32 5G battery". The function must match `goodsText` in contract/search.ts.
create or replace function goods_text(words text) returns text language sql immutable return
  regexp_replace(regexp_replace(regexp_replace(regexp_replace(
    ' ' || folded(regexp_replace(regexp_replace(words, '(\d),(?=\d{3})', '\1', 'g'), '\+(?!\d)', 'plus', 'g')),
    '(\d) ?([gt]b)', E'\\1\n\\2', 'g'),
    ' +(?!\d)', '', 'g'),
    '([^\d ])(?=\d)', '\1 ', 'g'),
    ' (\d+)\n', E'\n\\1 ', 'g');

-- The text of a unit now includes its battery health, and whether it is faulty. Its faults are left out: a search for a battery
-- must not find a phone with a bad one.
create or replace function unit_words(unit device) returns text language sql stable as $$
  select goods_text(concat_ws(' ', brand.name, model.name, storage.name, colour.name)) || E'\t'
    || goods_text(concat_ws(' ', brand.name_ur, colour.name_ur, unit.ram_gb || 'GB', unit.size_mm || 'mm', unit.specs ->> 'cpu',
      unit.specs ->> 'cpu_gen', unit.specs ->> 'storage_type', unit.specs ->> 'storage2', unit.specs ->> 'gpu', unit.region_code,
      unit.location)) || coalesce(E'\n' || unit.battery_health || '%', '')
    || goods_mark(unit.category) || goods_mark(unit.condition) || goods_mark(unit.pta_status)
    || case when unit.status = 'faulty' or unit.faults <> '{}' then goods_mark('faulty') else '' end
  from brand join model on model.id = unit.model_id
  left join storage on storage.id = unit.storage_id left join colour on colour.id = unit.colour_id
  where brand.id = unit.brand_id
$$;
create or replace trigger device_renamed before update on device for each row
  when (
    (old.category, old.brand_id, old.model_id, old.storage_id, old.colour_id, old.ram_gb, old.size_mm, old.specs, old.region_code,
      old.location, old.condition, old.pta_status, old.battery_health, old.faults, old.status = 'faulty')
    is distinct from
    (new.category, new.brand_id, new.model_id, new.storage_id, new.colour_id, new.ram_gb, new.size_mm, new.specs, new.region_code,
      new.location, new.condition, new.pta_status, new.battery_health, new.faults, new.status = 'faulty')
  )
  execute function keep_unit_words();

-- Update the saved texts that the new functions change: names with "5G", and units with a battery health or faults.
update brand set name = name where words ~ '\n\d [gt]b';
update model set name = name where words ~ '\n\d [gt]b';
update item set name = name where words ~ '\n\d [gt]b';
update repair_job set device_desc = device_desc where words ~ '\n\d [gt]b';
update device set words = unit_words(device)
where battery_health is not null or faults <> '{}' or status = 'faulty' or words ~ '^[^\t]*\n\d [gt]b';
