-- Attendance ("hazri"): one row for each user and day. The user checks in, or the owner marks the day.

create table attendance (
  shop_id uuid not null references shop (id),
  user_id uuid not null references app_user (id),
  day date not null,
  id uuid not null default gen_random_uuid(),
  status text not null check (status in ('present', 'half', 'leave', 'absent')),
  in_at timestamptz,
  -- A check-out after midnight belongs to the evening before.
  out_at timestamptz,
  note text,
  primary key (shop_id, user_id, day),
  check (out_at is null or (in_at is not null and out_at >= in_at))
);
