-- When the owner allowed or refused a device.
alter table known_device add column decided_at timestamptz;

-- The first line of an e-mail.
alter table message add column subject text;
-- Set on a message that tells what the shop paid for goods: of salesmen and technicians only this buyer reads it.
alter table message add column buyer_id uuid references app_user (id);

-- The ways by which the server sends messages itself, as it was set up at its last start. Whoever writes a message
-- learns from here whether it needs a job or a link.
create table message_channel (
  channel text primary key check (channel in ('whatsapp', 'email'))
);
