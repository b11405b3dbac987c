-- What only release 1.2.0 used. Its data was opened with release 1.3.0 since.
drop table found_part, kept_part;
drop trigger unfixed_by_an_old_server on repair_job;
drop function clear_unfixed_repair();
alter table repair_job drop unfixed_on;
alter table repair_log drop unfixed;
alter table lab_trip drop unfixed_before;
alter table fbr_submission drop filed_tax_paisa, drop corrected_at, drop corrected_by, drop corrected_paisa, drop corrected_tax_paisa;
alter table fbr_submission add check ((status = 'sent') = (filed_paisa is not null));
alter table business drop clock_trusted_until;
