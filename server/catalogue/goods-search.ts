import { correctSpelling, type GoodsName, type GoodsWord, parseGoodsSearch } from '../../contract/search.ts'
import { emptySql, joinSql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { partyMatchesSql } from '../parties/parties.ts'

/* The search that every list of goods uses. How words are compared is defined in `contract/search.ts`. */

interface SearchedColumns {
  /** The column `words` of the goods. */
  words: Sql
  /** The numbers and barcodes of the goods, separated by spaces. */
  codes?: Sql
  /** Returns SQL for another way to find a word, besides `words` and `codes`. */
  otherMatchSql?: (word: GoodsWord) => Sql | false
}

/** SQL that is true for goods that contain every typed word. */
export const matchesGoodsSearchSql = (q: string, { words, codes, otherMatchSql }: SearchedColumns) =>
  joinSql(
    [
      sql`true`,
      ...parseGoodsSearch(q).map(
        (word) => sql`(${matchesGoodsWordSql(word, { words, codes })} ${orSql(otherMatchSql?.(word))})`,
      ),
    ],
    ' and ',
  )

export const matchesGoodsWordSql = (
  { texts, codes: codesToFind }: GoodsWord,
  { words: wordsSql, codes: codesSql }: Pick<SearchedColumns, 'words' | 'codes'>,
) =>
  sql`${containsAnySql(wordsSql, texts)} ${orSql(codesSql && codesToFind.length > 0 && containsAnySql(codesSql, codesToFind))}`

const orSql = (other: Sql | false | undefined) => (other ? sql`or ${other}` : emptySql)

function containsAnySql(column: Sql, texts: string[]) {
  const [firstText = '', ...otherTexts] = texts
  // For a single text, such as the end of an IMEI, `strpos` is a third faster than `like`.
  if (!otherTexts.length && !firstText.endsWith(' ')) return sql`strpos(${column}, ${firstText}) > 0`
  const patterns = texts.map((text) => `%${text.replace(/[\\%_]/g, '\\$&')}%`)
  // A text that ends with a space is also found at the very end of the column, where no space follows.
  const allPatterns = [
    ...patterns,
    ...patterns.flatMap((pattern) => (pattern.endsWith(' %') ? pattern.slice(0, -2) : [])),
  ]
  // Hide the texts from PostgreSQL's planner: otherwise it makes a new plan for each search, which takes as long as the search.
  return sql`${column} like any((select ${allPatterns}::text[])::text[])`
}

/** SQL for the searched text of a model: the texts of `brand` and `model`, which the query must join. */
export const modelWordsSql = sql`(brand.words || model.words)`

/** SQL for sorting: whether the name of the goods contains every typed word. Their other details are ignored. */
export const nameMatchesSearchSql = (q: string, wordsSql: Sql) =>
  matchesGoodsSearchSql(q, { words: sql`split_part(${wordsSql}, E'\t', 1)` })

/**
 * Searches for goods. If nothing is found, corrects the spelling and searches again, unless the user typed a party's name.
 * `moreNamesSql`: SQL for more names that the spelling is compared with.
 */
export async function searchWithSpellingCorrection<Row>(
  tx: Transaction,
  shop: string,
  q: string | null | undefined,
  search: (q: string | null | undefined) => Promise<Row[]>,
  moreNamesSql: Sql = emptySql,
): Promise<Row[]> {
  const rows = await search(q)
  if (rows.length || !q || !/\p{L}/u.test(q)) return rows
  const names = await tx.list<GoodsName>(sql`
    select name, name_ur from brand where shop_id = ${shop} or shop_id is null
    union all select name, name_ur from colour where shop_id = ${shop} or shop_id is null
    union all select coalesce(string_agg(name, ' '), ''), null from model where shop_id = ${shop} or shop_id is null
    ${moreNamesSql}`)
  const correctedSearch = correctSpelling(q, names)
  const canCorrect =
    correctedSearch &&
    !(await tx.find(sql`select from party where shop_id = ${shop} and ${partyMatchesSql(q)} limit 1`))
  return canCorrect ? search(correctedSearch) : rows
}
