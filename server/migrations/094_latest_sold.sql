-- Whoever brings something back, mostly bought it lately: the list before anything is typed.
create index device_sold on device (shop_id, last_event_at) where status = 'sold';
