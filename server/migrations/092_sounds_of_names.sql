-- Converts names to the way they sound. It must match `soundOf` in contract/search.ts, and a test compares the two.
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

-- `sounds` has a space before and after each word, so that a search finds only whole words.
alter table party
  add column sounds text not null generated always as (sounds(name || ' ' || coalesce(name_ur, ''))) stored;
