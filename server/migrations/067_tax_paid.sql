-- Sales tax that the shop pays to the government. Like money that the owner takes, it isn't an expense.
insert into expense_category (key, name, name_ur, position) values
  ('tax_payable', 'Sales tax paid to the government', 'حکومت کو جمع کرایا سیلز ٹیکس', 13);
