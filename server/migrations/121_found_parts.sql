-- Pieces that were written off as missing, and put back into stock because they are built into this repair's phone.
create table found_part (
  shop_id uuid not null,
  job_id uuid not null,
  item_id uuid not null,
  qty int not null check (qty >= 0),
  primary key (shop_id, job_id, item_id),
  foreign key (shop_id, job_id) references repair_job (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id)
);
