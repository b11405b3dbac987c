-- The goods that an edit removed from the bill, and the goods that it added. Null: the goods stayed the same.
alter table sale add column goods_before text, add column goods_after text;
alter table purchase add column goods_before text, add column goods_after text;

-- An owner may have typed his PIN on a salesman's phone. Such a sign-in no longer makes the PIN valid on that phone.
update sign_in set vouches = false from app_user where app_user.id = user_id and role = 'owner' and method = 'pin';
