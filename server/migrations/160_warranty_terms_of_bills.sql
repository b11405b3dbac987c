-- The item's terms as they were when it was sold: the customer holds them on his bill.
alter table sale_line add column warranty_terms text;
