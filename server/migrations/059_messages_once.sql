-- A server takes only the messages that it can send. Others may share its database, and have other ways or none.
update later_job set kind = message.channel
from message
where kind = 'message' and message.shop_id = later_job.shop_id and message.id::text = key;

-- When a running server last said that it sends by this way.
alter table message_channel add column declared_at timestamptz not null default now();

-- A bill that left without a clear answer keeps `left_at`: it may be with the authority.
update fbr_submission set left_at = created_at
where status = 'rejected'
  and (last_error like 'The bill was sent, but no clear answer came.%' or last_error like 'بل بھیجا گیا مگر واضح جواب نہیں آیا۔%');
