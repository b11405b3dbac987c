-- Users search for a bill by the last digits of its number: 303 finds INV-000303.
create index sale_number on sale (shop_id, right(no, 6));
