-- The party whose khata a message mentions, and the sentence about the khata. If the khata changes before the message is sent,
-- this sentence is removed.
alter table message add column party_id uuid, add column khata_words text;
create index message_of_khata on message (shop_id, party_id) where status <> 'sent' and party_id is not null;
create index message_reminder on message (created_at)
  where status <> 'sent' and topic in ('khata_reminder', 'lending_reminder', 'installment_reminder');
create index message_queued on message (created_at) where status = 'queued';

-- Unsent messages may no longer be true. Delete the reminders, and remove what other messages say about the khata.
delete from message where status <> 'sent' and sent_at is null and topic in ('khata_reminder', 'lending_reminder', 'installment_reminder');
update message set status = 'sent', error = null
where status <> 'sent' and topic in ('khata_reminder', 'lending_reminder', 'installment_reminder');
update message set body = regexp_replace(body, '(\(PAY-\d+\)[.۔]) [^\n]*', '\1')
where status <> 'sent' and topic = 'payment_receipt';
update message set body = regexp_replace(body, '\n(On udhaar: |ادھار: |Your khata now stands at |اب آپ کے کھاتے کا بقایا )[^\n]*', '', 'g')
where status <> 'sent' and topic = 'bill_to_party';
