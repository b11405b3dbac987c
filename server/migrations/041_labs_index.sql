-- Lets the database find the few labs among thousands of customers.
create index party_lab on party (shop_id) where 'technician' = any(kinds);
