-- Removes what only servers of release 1.0.0 needed: they didn't save the amounts that they sent to the tax authority.
drop trigger if exists filed_by_an_old_server on fbr_submission;
drop function if exists say_what_was_filed();
