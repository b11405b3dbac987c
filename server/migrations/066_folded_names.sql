-- Converts names to the form in which they are compared. It must match `folded` in contract/search.ts, and a test compares the
-- two.
create function folded(words text) returns text language sql immutable return
  regexp_replace(translate(
    lower(words),
    'أإآٱيىئكهةۃھۂۀؤںۓ٠١٢٣٤٥٦٧٨٩۰۱۲۳۴۵۶۷۸۹' || E'\t\n\r.,()+/،۔-' ||
      -- These characters have no counterpart below, so they are removed.
      E'ءـ\'’\u064b\u064c\u064d\u064e\u064f\u0650\u0651\u0652\u0653\u0654\u0655\u0656\u0657\u0658\u0659\u065a\u065b\u065c\u065d\u065e\u065f\u0670'
      || E'\u200b\u200c\u200d\u200e\u200f\u2066\u2067\u2068\u2069',
    'اااایییکہہہہہہونے0123456789' || '0123456789' || repeat(' ', 12)
  ), ' +', ' ', 'g');

-- The names and places in which typed words are searched. Numbers are searched in `digits`.
alter table party
  add column names text not null generated always as (folded(name || ' ' || coalesce(name_ur, ''))) stored,
  add column places text not null generated always as (folded(coalesce(city, '') || ' ' || coalesce(address, ''))) stored;
