-- What a shop pays over of the tax that it collected: like what the owner takes, no expense.
insert into expense_category (key, name, name_ur, position) values
  ('tax_payable', 'Sales tax paid to the government', 'حکومت کو جمع کرایا سیلز ٹیکس', 13);
