-- Hazri: one row for each user and day, made by his check-in or by the owner's hand.

create table attendance (
  shop_id uuid not null references shop (id),
  user_id uuid not null references app_user (id),
  day date not null,
  id uuid not null default gen_random_uuid(),
  status text not null check (status in ('present', 'half', 'leave', 'absent')),
  in_at timestamptz,
  -- After midnight it is still that of the evening before.
  out_at timestamptz,
  note text,
  primary key (shop_id, user_id, day),
  check (out_at is null or (in_at is not null and out_at >= in_at))
);
