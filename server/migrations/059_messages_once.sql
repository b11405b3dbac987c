-- Name the jobs of messages after their channel: each server takes only the jobs for its own channels.
update later_job set kind = message.channel
from message
where kind = 'message' and message.shop_id = later_job.shop_id and message.id::text = key;

-- When a running server last reported that it sends by this channel.
alter table message_channel add column declared_at timestamptz not null default now();

-- Mark bills that were sent without a clear answer: the tax authority may have them.
update fbr_submission set left_at = created_at
where status = 'rejected'
  and (last_error like 'The bill was sent, but no clear answer came.%' or last_error like 'بل بھیجا گیا مگر واضح جواب نہیں آیا۔%');
