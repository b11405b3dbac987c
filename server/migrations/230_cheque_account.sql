-- The account for cheques has a shorter name now. Accounts that a shop has renamed keep the shop's name.
update cash_account set name = 'Cheques', name_ur = 'چیک' where name = 'Cheques not yet cleared';
