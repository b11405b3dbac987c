-- The nights without a backup since the last complete backup of the embedded database. The owner sees a warning while there are
-- any.
create table missing_backup (day date primary key);
