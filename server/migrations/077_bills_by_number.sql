-- A bill is called by the last digits of its number: 303 is INV-000303.
create index sale_number on sale (shop_id, right(no, 6));
