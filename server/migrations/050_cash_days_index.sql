-- For reading one cash drawer or bank account over all its days.
create index ledger_day_cash on ledger_day (shop_id, cash_account_id, day) where cash_account_id is not null;
