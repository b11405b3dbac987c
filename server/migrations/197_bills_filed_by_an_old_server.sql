-- Saves the total and the tax that were sent to the tax authority. Servers of release 1.0.0 can still use this database, and
-- don't save these amounts themselves.
create function say_what_was_filed() returns trigger language plpgsql as $$
begin
  select total_paisa, tax_paisa into new.filed_paisa, new.filed_tax_paisa
  from sale where new.status = 'sent' and shop_id = new.shop_id and id = new.sale_id;
  return new;
end $$;
create trigger filed_by_an_old_server before update on fbr_submission for each row
  when ((new.status = 'sent') <> (new.filed_paisa is not null)) execute function say_what_was_filed();
