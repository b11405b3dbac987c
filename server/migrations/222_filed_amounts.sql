-- The amounts that the tax authority has got are no longer saved. The trigger filled them in for servers of release 1.0.0.
drop trigger if exists filed_by_an_old_server on fbr_submission;
drop function if exists say_what_was_filed();
alter table fbr_submission drop constraint if exists fbr_submission_check1;
