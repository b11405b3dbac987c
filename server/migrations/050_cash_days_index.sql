-- One drawer or bank account through all its days. It holds no sums: a sale that adds to them leaves it untouched.
create index ledger_day_cash on ledger_day (shop_id, cash_account_id, day) where cash_account_id is not null;
