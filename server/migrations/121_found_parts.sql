-- Parts that were written off as missing, although they are built into the phone of this repair. They were put back into stock.
create table found_part (
  shop_id uuid not null,
  job_id uuid not null,
  item_id uuid not null,
  qty int not null check (qty >= 0),
  primary key (shop_id, job_id, item_id),
  foreign key (shop_id, job_id) references repair_job (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id)
);
