-- Money now stays for a bill also before its promised day, so what is open of these parties' len-den is counted anew.
insert into stale_count (shop_id, party_id)
select distinct shop_id, party_id from debt where due_date is not null and due_paisa > 0
on conflict do nothing;
