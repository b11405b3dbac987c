-- The people and businesses that a shop deals with.

-- The form in which names are compared. It must match `folded` in contract/search.ts, and a test compares the two.
create function folded(words text) returns text language sql immutable return
  regexp_replace(translate(
    lower(words),
    'أإآٱيىئكهةۃھۂۀؤںۓ٠١٢٣٤٥٦٧٨٩۰۱۲۳۴۵۶۷۸۹' || E'\t\n\r.,()+/،۔-\u00a0\u2010\u2011\u2012\u2013\u2014\u2015' ||
      -- These characters have no counterpart below, so they are removed.
      E'ءـ\'’\u064b\u064c\u064d\u064e\u064f\u0650\u0651\u0652\u0653\u0654\u0655\u0656\u0657\u0658\u0659\u065a\u065b\u065c\u065d\u065e\u065f\u0670'
      || E'\u200b\u200c\u200d\u200e\u200f\u202a\u202b\u202c\u202d\u202e\u2066\u2067\u2068\u2069',
    'اااایییکہہہہہہونے0123456789' || '0123456789' || repeat(' ', 19)
  ), ' +', ' ', 'g');

-- How a name sounds. It must match `soundOf` in contract/search.ts, and a test compares the two.
create function sounds(words text) returns text language sql immutable return
  regexp_replace(regexp_replace(regexp_replace(regexp_replace(regexp_replace(
    translate(
      regexp_replace(
        replace(replace(replace(replace(' ' || folded(words) || ' ', 'sh', 'S'), 'ch', 'C'), 'ph', 'f'), 'ee', 'i'),
        '([bdgjkt])h', '\1', 'g'
      ),
      'cqvابپتٹثجچحخدڈذرڑزژسشصضطظعغفقکگلمنوہیے',
      'kkwabpttsjChkddzrrzzsSsztzagfkkglmnwhyy'
    ),
    ' [eiou]', ' a', 'g'),
    '[aeiouy]*[iy] ', 'I ', 'g'),
    '(a?h|a) ', 'A ', 'g'),
    '([^ ])[aeiouhwy]+', '\1', 'g'),
    '(.)\1+', '\1', 'g');

create table party (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  name text not null check (name <> ''),
  name_ur text,
  phone text,
  whatsapp text,
  cnic text,
  city text,
  address text,
  notes text,
  kinds text[] not null check (cardinality(kinds) > 0 and kinds <@ array['customer', 'supplier', 'shop', 'technician']),
  wholesale boolean not null default false,
  -- Only the ledger's code writes these two columns. A positive balance: the party owes the shop.
  balance_paisa bigint not null default 0,
  last_entry_on date,
  -- When the party was added or last dealt with. Lists begin with the latest.
  last_dealt_at timestamptz not null default now(),
  created_at timestamptz not null default now(),
  -- A deleted party is no longer in lists and pickers, but old bills still show its name.
  deleted_at timestamptz,
  -- All digits of the party's numbers, for finding a typed number.
  digits text not null generated always as (
    regexp_replace(coalesce(phone, '') || ' ' || coalesce(whatsapp, '') || ' ' || coalesce(cnic, ''), '[^0-9 ]', '', 'g')
  ) stored,
  -- The names and places in which typed words are searched. Numbers are searched in `digits`.
  names text not null generated always as (folded(name || ' ' || coalesce(name_ur, ''))) stored,
  places text not null generated always as (folded(coalesce(city, '') || ' ' || coalesce(address, ''))) stored,
  -- How the names sound, with a space before and after each word, so that a search finds only whole words.
  sounds text not null generated always as (sounds(name || ' ' || coalesce(name_ur, ''))) stored,
  primary key (shop_id, id)
);
create unique index party_phone on party (shop_id, phone) where deleted_at is null;
-- Only open khatas, which are a small part of all.
create index party_open on party (shop_id, balance_paisa) where balance_paisa <> 0;
create index party_kinds on party (shop_id, kinds, created_at) where deleted_at is null;
-- Lets the database find the few labs among thousands of customers.
create index party_lab on party (shop_id) where 'technician' = any (kinds);
