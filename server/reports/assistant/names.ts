import {
  createSoundalikeFinder,
  findSynonyms,
  normalizeText,
  searchSound,
  singular,
} from '../../../contract/search.ts'
import { deviceConditions, ptaStatuses } from '../../../contract/stock/values.ts'
import { parseMonth } from '../../../contract/typed/days.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { isPartyListedSql } from '../../parties/parties.ts'
import { isAccessValidSql } from '../../users/me.ts'
import { isStaffOfShopSql } from '../../users/staff.ts'
import { findCue, knownWords } from './words.ts'

/** The people, shops, accounts and goods that a question can name. */
export interface Names {
  shop: NamedRecord
  /** The other shops of the business in which the user may work. */
  branches: NamedRecord[]
  staff: NamedRecord[]
  /** The shop's money accounts. */
  accounts: NamedRecord[]
  isGoods: (word: string) => boolean
  isColour: (word: string) => boolean
  isPerson: (word: string) => boolean
  /**
   * Returns the known word that a misspelt word sounds like: "samsung" for "samsng", "yesterday" for "yesterdy". Other words are
   * returned unchanged.
   */
  correctSpelling: (word: string) => string
}
export interface NamedRecord {
  id: string
  name: string
  name_ur?: string | null
}

/** Whether a word is part of a name, in either script: حمزہ is part of "Hamza Ali". */
export function isPartOfName(record: NamedRecord, word: string): boolean {
  const sound = soundOfName(word)
  return readNameWords(record).some((part) => part.text === word || (!!sound && sound === part.sound))
}

/** Calculates the words of a name and their sounds only once, because each word of a question is compared with all names. */
function readNameWords(record: NamedRecord) {
  let words = nameWordsCache.get(record)
  if (!words) {
    words = normalizeText(`${record.name} ${record.name_ur ?? ''}`)
      .split(' ')
      .map((text) => ({ text, sound: findCue(text) ? undefined : searchSound(text) }))
    nameWordsCache.set(record, words)
  }
  return words
}
const nameWordsCache = new WeakMap<NamedRecord, { text: string; sound: string | undefined }[]>()

/** Removes a possessive "s", because "Hamzas sale" means Hamza's sale. */
const removePossessive = (word: string) => word.replace(/(?<=[a-z]{3})s$/, '')

const conditionWords = `${[...deviceConditions, ...ptaStatuses].join(' ').replaceAll('_', ' ')} new naya naye`

export async function findNames(tx: Transaction, asker: Asker, questionWords: string[]): Promise<Names> {
  const { shop, business, user } = asker
  const shops = await tx.list<NamedRecord>(sql`
    select id, name, name_ur from shop where business_id = ${business}
      and id in (select shop_id from shop_member where user_id = ${user.id} and ${isAccessValidSql})`)
  const branches = shops.filter(({ id }) => id !== shop)
  const personWords = await listPersonWords(tx, shop, questionWords, branches)
  const { goodsWords, colourWords } = await listGoodsWords(tx, shop)
  const staff = await tx.list<NamedRecord>(
    sql`select id, name from app_user where ${isStaffOfShopSql(shop)} order by name`,
  )
  const accounts = await tx.list<NamedRecord>(sql`
    select id, name, name_ur from cash_account where shop_id = ${shop} and hidden_at is null`)
  const isGoods = (word: string) => isAmong(goodsWords, word)
  const isPerson = (word: string) => personWords.has(word)
  const isKnownName = (word: string) =>
    isGoods(word) ||
    isPerson(word) ||
    [...branches, ...staff, ...accounts].some((record) => isPartOfName(record, word))
  return {
    shop: shops.find(({ id }) => id === shop)!,
    branches,
    staff,
    accounts,
    isGoods,
    isColour: (word) => isAmong(colourWords, word),
    isPerson,
    correctSpelling: createSpellingCorrection(isKnownName, goodsWords),
  }
}

/** Lists the words of the question that are part of the name, number or address of somebody with a khata. */
async function listPersonWords(
  tx: Transaction,
  shop: string,
  questionWords: string[],
  branches: NamedRecord[],
): Promise<Set<string>> {
  const words = [...new Set(questionWords.flatMap((word) => [word, removePossessive(word)]))]
  const searchTextSql = sql`concat_ws(' ', '', names, digits, '')`
  const partyMatches = await tx.list<{ word: string; lives_there: boolean }>(sql`
    with asked as (
      select word, sound, ' ' || word || repeat(' ', (length(word) < 4)::int) as begun
      from unnest(${words}::text[], ${words.map(soundOfName)}::text[]) asked (word, sound)
    ), khata as (
      select names, places, digits, sounds from party where shop_id = ${shop} and ${isPartyListedSql}
    )
    select word, not is_name as lives_there from asked
    cross join lateral (select exists (select from khata where strpos(${searchTextSql}, begun) > 0 or strpos(sounds, sound) > 0) as is_name) named
    where is_name or exists (select from khata where strpos(concat(' ', places, ' '), begun) > 0)`)
  // If a word is both a branch's name and a part of somebody's address, such as Township, it means the branch.
  return new Set(
    partyMatches
      .filter(
        ({ word, lives_there }) => !lives_there || !branches.some((branch) => isPartOfName(branch, word)),
      )
      .map(({ word }) => word),
  )
}

async function listGoodsWords(tx: Transaction, shop: string) {
  // Include the names of goods that this shop never had. Otherwise the assistant couldn't answer "Is there a Nokia?" with no.
  const goodsNames = await tx.one<{ words: string; colours: string }>(sql`
    with its as (select ${shop}::uuid as shop)
    select lower(string_agg(distinct name, ', ')) as words, lower(string_agg(name, ' ') filter (where is_colour)) as colours from (
      select concat_ws(' ', name, name_ur), false from its, brand where shop_id is null or shop_id = shop
      union all select name, false from its, model where shop_id is null or shop_id = shop
      union all select name, false from its, storage where shop_id is null or shop_id = shop
      union all select concat_ws(' ', name, name_ur), true from its, colour where shop_id is null or shop_id = shop
      union all select concat_ws(' ', brand, name, name_ur, variant, compatible, replace(category, '_', ' ')), false from its, item where shop_id = shop
    ) known (name, is_colour)`)
  return {
    goodsWords: splitIntoWords(`${goodsNames.words} ${conditionWords}`),
    colourWords: splitIntoWords(goodsNames.colours),
  }
}

/** Ignores single letters: the "b" in "samsung b hai" (is there a Samsung, too?) names nothing. */
function splitIntoWords(text: string): Set<string> {
  const words = text
    .replace(/(\p{L}{2,})[ -](\p{L})(?![\p{L}\p{N}])/gu, '$1 $1$2')
    .match(/[\p{L}\p{N}+]{2,}|\d/gu)
  // Remove duplicates before the slow step: hundreds of names contain "Galaxy".
  return new Set([...new Set(words)].map(singular))
}

/** Whether the set contains the word or a synonym of it, in singular or plural. */
const isAmong = (wordSet: Set<string>, word: string) =>
  [singular(word), word.replace(/ies$/, 'y'), ...findSynonyms(word)].some(
    (name) =>
      wordSet.has(name.replaceAll(' ', '')) || name.split(' ').every((part) => wordSet.has(singular(part))),
  )

function createSpellingCorrection(isKnownName: (word: string) => boolean, goodsWords: Set<string>) {
  let findSoundalikes: ReturnType<typeof createSoundalikeFinder> | undefined
  return (word: string): string => {
    if (findCue(word) || parseMonth(word) || isKnownName(word)) return word
    if (isKnownName(removePossessive(word))) return removePossessive(word)
    if (!isLongSound(searchSound(word))) return word
    findSoundalikes ??= createSoundalikeFinder([
      ...knownWords,
      ...[...goodsWords].filter((name) => name.length > 3),
    ])
    return findSoundalikes(word).find((knownWord) => isMisspelling(word, knownWord)) ?? word
  }
}

/** Whether two words that sound alike differ by only one letter. "Acha" (good), for example, isn't a misspelt Aqua. */
function isMisspelling(word: string, knownWord: string): boolean {
  if (/[\u0600-\u06ff]/.test(word)) return searchSound(word)!.length > 5
  const firstDifference = [...word].findIndex((letter, index) => letter !== knownWord[index])
  const [wordEnd, knownEnd] = [word, knownWord].map((text) =>
    text.slice(firstDifference < 0 ? word.length : firstDifference),
  ) as [string, string]
  return [wordEnd.slice(1), wordEnd].includes(knownEnd.slice(1)) || wordEnd.slice(1) === knownEnd
}

/** A short sound matches too many names. The length includes the space on each side of the sound. */
const isLongSound = (sound: string | undefined) => !!sound && sound.length > 4

function soundOfName(word: string) {
  const sound = searchSound(word)
  return sound && (isLongSound(sound) || /[\u0600-\u06ff]/.test(word)) ? sound : null
}
