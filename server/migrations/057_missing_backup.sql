-- Nights since the last whole copy of the embedded database on which none could be made. The owner is told while there are any.
create table missing_backup (day date primary key);
