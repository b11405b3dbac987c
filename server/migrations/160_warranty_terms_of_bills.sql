-- The item's warranty terms when it was sold, as the customer has them on his bill.
alter table sale_line add column warranty_terms text;
