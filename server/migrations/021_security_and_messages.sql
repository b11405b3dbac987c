-- When the owner approved or rejected the device.
alter table known_device add column decided_at timestamptz;

-- Only for e-mails.
alter table message add column subject text;
-- The user who bought the goods, if the message contains what the shop paid for them. Other salesmen and technicians can't read
-- such a message.
alter table message add column buyer_id uuid references app_user (id);

-- The channels by which a server can send messages. Messages for other channels are sent by hand.
create table message_channel (
  channel text primary key check (channel in ('whatsapp', 'email'))
);
