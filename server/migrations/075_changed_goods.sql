-- The goods that an edit removed from the bill, and the goods that it added. Null: the goods stayed the same.
alter table sale add column goods_before text, add column goods_after text;
alter table purchase add column goods_before text, add column goods_after text;

-- Owners type their PIN on their salesmen's phones. A PIN must not work on a phone on which the owner has only ever used the PIN.
update sign_in set vouches = false from app_user where app_user.id = user_id and role = 'owner' and method = 'pin';
