-- What an edited bill no longer has of the one that it replaces, and what it has in its place. Null where the goods stayed.
alter table sale add column goods_before text, add column goods_after text;
alter table purchase add column goods_before text, add column goods_after text;

-- An owner types his PIN on his salesmen's phones: where he has come in by nothing else, it opens nothing more.
update sign_in set vouches = false from app_user where app_user.id = user_id and role = 'owner' and method = 'pin';
