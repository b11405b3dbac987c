-- Texts that are copied from a phone's contacts contain invisible direction marks and various dashes. `folded` now removes them.
create or replace function folded(words text) returns text language sql immutable return
  regexp_replace(translate(
    lower(words),
    'أإآٱيىئكهةۃھۂۀؤںۓ٠١٢٣٤٥٦٧٨٩۰۱۲۳۴۵۶۷۸۹' || E'\t\n\r.,()+/،۔-\u00a0\u2010\u2011\u2012\u2013\u2014\u2015' ||
      -- These characters have no counterpart below, so they are removed.
      E'ءـ\'’\u064b\u064c\u064d\u064e\u064f\u0650\u0651\u0652\u0653\u0654\u0655\u0656\u0657\u0658\u0659\u065a\u065b\u065c\u065d\u065e\u065f\u0670'
      || E'\u200b\u200c\u200d\u200e\u200f\u202a\u202b\u202c\u202d\u202e\u2066\u2067\u2068\u2069',
    'اااایییکہہہہہہونے0123456789' || '0123456789' || repeat(' ', 19)
  ), ' +', ' ', 'g');

-- Write the names that contain special spaces, hyphens or direction marks again, to recalculate the generated columns of their
-- rows.
update party set name = name, city = city
where concat(name, name_ur, city, address) ~ E'[\u00a0\u2010-\u2015\u202a-\u202e]';
