-- For the list of goods that a customer can return. Before anything is typed, it begins with what was sold last.
create index device_sold on device (shop_id, last_event_at) where status = 'sold';
