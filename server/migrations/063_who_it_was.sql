-- `vouches`: the user's PIN works on this device. Existing sign-ins all get it, because until now a PIN worked on every device.
alter table sign_in add column vouches boolean not null default true;
create index sign_in_device on sign_in (user_id, device_hash);

-- The refresh token that was exchanged for this one. The old token stays valid until the new one is used.
alter table sign_in_token add column replaces text;

-- When a provider's visit to the shop ends. Null: the shop's own staff.
alter table shop_member add column visit_ends_at timestamptz;
update shop_member set visit_ends_at = now() + interval '12 hours'
from app_user where app_user.id = user_id and is_superuser;
