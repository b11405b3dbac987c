-- A PIN opens only a device on which its user has come in by something else. So far it opened any, and those stay open.
alter table sign_in add column vouches boolean not null default true;
create index sign_in_device on sign_in (user_id, device_hash);

-- The refresh token in whose place this one was given: it is good until the new one has been used.
alter table sign_in_token add column replaces text;

-- A provider's visit ends by itself.
alter table shop_member add column visit_ends_at timestamptz;
update shop_member set visit_ends_at = now() + interval '12 hours'
from app_user where app_user.id = user_id and is_superuser;
