-- Money that somebody meant for certain bills, or for none: a correction leaves it there. Of earlier payments nobody knows.
alter table payment add column has_purpose boolean not null default false;
