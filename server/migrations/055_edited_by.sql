-- An edited document keeps the user who made its first version. `edited_by` is the user who edited it last.
alter table sale add column edited_by uuid references app_user (id);
alter table purchase add column edited_by uuid references app_user (id);
alter table payment add column edited_by uuid references app_user (id);
alter table bill_return add column edited_by uuid references app_user (id);

-- Until now, `user_id` was the user who edited the document. Restore the one who made the first version.
with recursive origin as (
  select shop_id, id, user_id, false as is_edit from sale where replaces_id is null and voided_at is not null
  union all
  select next.shop_id, next.id, origin.user_id, true from origin join sale next on next.shop_id = origin.shop_id and next.replaces_id = origin.id
)
update sale set edited_by = sale.user_id, user_id = origin.user_id
from origin where sale.shop_id = origin.shop_id and sale.id = origin.id and is_edit;
with recursive origin as (
  select shop_id, id, user_id, false as is_edit from purchase where replaces_id is null and voided_at is not null
  union all
  select next.shop_id, next.id, origin.user_id, true from origin join purchase next on next.shop_id = origin.shop_id and next.replaces_id = origin.id
)
update purchase set edited_by = purchase.user_id, user_id = origin.user_id
from origin where purchase.shop_id = origin.shop_id and purchase.id = origin.id and is_edit;
with recursive origin as (
  select shop_id, id, user_id, false as is_edit from payment where replaces_id is null and voided_at is not null
  union all
  select next.shop_id, next.id, origin.user_id, true from origin join payment next on next.shop_id = origin.shop_id and next.replaces_id = origin.id
)
update payment set edited_by = payment.user_id, user_id = origin.user_id
from origin where payment.shop_id = origin.shop_id and payment.id = origin.id and is_edit;
