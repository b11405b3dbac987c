-- How names sound: as contract/search.ts has it, and a test holds the two together.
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

-- Between blanks: a word is looked for as a whole.
alter table party
  add column sounds text not null generated always as (sounds(name || ' ' || coalesce(name_ur, ''))) stored;
