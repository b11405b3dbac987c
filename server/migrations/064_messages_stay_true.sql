-- Whose khata an unsent message speaks of: when that moves, what is said of it is taken back. A bill or a receipt stays true
-- without `khata_words`, that part of its body; of a reminder, which has none, nothing stays.
alter table message add column party_id uuid, add column khata_words text;
create index message_of_khata on message (shop_id, party_id) where status <> 'sent' and party_id is not null;
create index message_reminder on message (created_at)
  where status <> 'sent' and topic in ('khata_reminder', 'lending_reminder', 'installment_reminder');
create index message_queued on message (created_at) where status = 'queued';

-- Nobody knows of those before whether they are still so. What may have arrived counts as sent, so that the next keeps its distance.
delete from message where status <> 'sent' and sent_at is null and topic in ('khata_reminder', 'lending_reminder', 'installment_reminder');
update message set status = 'sent', error = null
where status <> 'sent' and topic in ('khata_reminder', 'lending_reminder', 'installment_reminder');
update message set body = regexp_replace(body, '(\(PAY-\d+\)[.۔]) [^\n]*', '\1')
where status <> 'sent' and topic = 'payment_receipt';
update message set body = regexp_replace(body, '\n(On udhaar: |ادھار: |Your khata now stands at |اب آپ کے کھاتے کا بقایا )[^\n]*', '', 'g')
where status <> 'sent' and topic = 'bill_to_party';
