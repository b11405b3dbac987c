-- For the list of goods that a customer can return. Before the user types anything, it shows the units that were sold last.
create index device_sold on device (shop_id, last_event_at) where status = 'sold';
