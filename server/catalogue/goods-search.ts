import { correctSpelling, type GoodsWord, goodsWords, type Name } from '../../contract/search.ts'
import { emptySql, joinSql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { partyMatches } from '../parties/parties.ts'

/* How every list of goods is searched. What is compared with what, `contract/search.ts` says. */

interface Searched {
  /** The column `words` of the goods. */
  words: Sql
  /** Their numbers and barcodes, parted by blanks. */
  codes?: Sql
  /** Where else a word may stand. */
  also?: (word: GoodsWord) => Sql | false
}

/** Each word that was typed stands somewhere. */
export const holdsGoodsWords = (q: string, { words, codes, also }: Searched) =>
  joinSql(
    [
      sql`true`,
      ...goodsWords(q).map((word) => sql`(${holdsWord(word, { words, codes })} ${orElse(also?.(word))})`),
    ],
    ' and ',
  )

export const holdsWord = (
  { texts, codes: numbers }: GoodsWord,
  { words, codes }: Pick<Searched, 'words' | 'codes'>,
) => sql`${holdsOne(words, texts)} ${orElse(codes && numbers.length > 0 && holdsOne(codes, numbers))}`

const orElse = (other: Sql | false | undefined) => (other ? sql`or ${other}` : emptySql)

function holdsOne(column: Sql, texts: string[]) {
  const [first = '', ...others] = texts
  // One alone, as the end of an IMEI, is found in a third less time so.
  if (!others.length && !first.endsWith(' ')) return sql`strpos(${column}, ${first}) > 0`
  const patterns = texts.map((text) => `%${text.replace(/[\\%_]/g, '\\$&')}%`)
  // What ends with a blank may also stand at the very end.
  const all = [...patterns, ...patterns.flatMap((one) => (one.endsWith(' %') ? one.slice(0, -2) : []))]
  // One value, however many texts there are, and one that the planner can't look into: else many a search would be planned
  // anew, which takes as long as the search itself.
  return sql`${column} like any((select ${all}::text[])::text[])`
}

/** Of a `model` that is joined to its `brand`. */
export const modelWords = sql`(brand.words || model.words)`

/** For an order: whether the goods' own name holds every word. */
export const isNamedSo = (q: string, words: Sql) =>
  holdsGoodsWords(q, { words: sql`split_part(${words}, E'\t', 1)` })

/**
 * What a search finds. Where that is nothing, and nobody is called so either, it asks once more, for the names that sound like
 * what was typed. `own` adds the words of the goods to the names of the catalogue.
 */
export async function findGoods<Row>(
  tx: Transaction,
  shop: string,
  q: string | null | undefined,
  list: (q: string | null | undefined) => Promise<Row[]>,
  own: Sql = emptySql,
): Promise<Row[]> {
  const found = await list(q)
  if (found.length || !q || !/\p{L}/u.test(q)) return found
  const names = await tx.list<Name>(sql`
    select name, name_ur from brand where shop_id = ${shop} or shop_id is null
    union all select name, name_ur from colour where shop_id = ${shop} or shop_id is null
    union all select coalesce(string_agg(name, ' '), ''), null from model where shop_id = ${shop} or shop_id is null
    ${own}`)
  const named = correctSpelling(q, names)
  const isMeant =
    named && !(await tx.find(sql`select from party where shop_id = ${shop} and ${partyMatches(q)} limit 1`))
  return isMeant ? list(named) : found
}
