-- Under release 1.2.0, a user could tick off a bill that he had corrected or entered himself in the tax authority's portal. What he
-- entered there now counts as filed. The number of a bill that he entered there isn't known, so it is empty.
update fbr_submission set status = 'sent', left_at = null, last_error = '', fbr_invoice_no = coalesce(fbr_invoice_no, ''),
  filed_paisa = corrected_paisa, filed_tax_paisa = corrected_tax_paisa
where corrected_at is not null;
-- The trigger filled in the filed amounts for servers of release 1.0.0, which can't use this data anymore.
drop trigger if exists filed_by_an_old_server on fbr_submission;
drop function if exists say_what_was_filed();
