import type { LibraryItem } from '../../../contract/accessories/variants.ts'
import { normalizeGoodsText, parseGoodsSearch, rankMatch } from '../../../contract/search.ts'
import { matchesGoodsSearchSql, modelWordsSql } from '../../catalogue/goods-search.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { isItemListedSql } from '../item-sql.ts'
import { type LibraryEntry, libraryEntries } from './things.ts'

export const library = defineRoutes((on) => {
  on.get('/accessories/library', { who: shopStaff }, searchLibrary)
})

const searchableEntries = libraryEntries
  .map((entry) => ({
    entry,
    words: `${normalizeGoodsText(entry.name)}\t${normalizeGoodsText(entry.kind.replaceAll('_', ' '))}`,
    length: entry.name.split(' ').length,
  }))
  .sort((a, b) => a.length - b.length)

/** Searches the built-in library. Results whose name matches come before those found by a synonym. */
async function searchLibrary(
  tx: Transaction,
  asker: Asker,
  { q, limit }: RequestTo<'GET /accessories/library'>,
): Promise<LibraryItem[]> {
  const words = parseGoodsSearch(q)
  if (!words.length) return []
  const rankedEntries = searchableEntries.map((entry) => ({ ...entry, matchRank: rankMatch(words, entry) }))
  const matches = [2, 1].flatMap((rank) =>
    rankedEntries.flatMap(({ entry, matchRank }) => (matchRank === rank ? entry : [])),
  )
  const typedWords = words.map(({ typedText }) => typedText)
  const modelEntries = await listModelAccessories(tx, asker.shop, typedWords, limit)
  // With a digit, the search is for a phone model ("iphone 15 cover"). Without one it is for a brand ("samsung charger").
  const isModelSearch = typedWords.some((word) => /\d/.test(word))
  const allMatches = isModelSearch ? [...modelEntries, ...matches] : [...matches, ...modelEntries]
  const shownMatches = [...new Map(allMatches.map((entry) => [entry.name.toLowerCase(), entry]))].slice(
    0,
    limit,
  )

  const existingItems = await tx.list<{ name: string }>(sql`
    select lower(name) as name from item
    where shop_id = ${asker.shop} and ${isItemListedSql} and lower(name) = any(${shownMatches.map(([name]) => name)}::text[])`)
  return shownMatches.map(([name, entry]) => ({
    ...entry,
    have: existingItems.some((item) => item.name === name),
  }))
}

/** Accessories that exist for every phone model of the catalogue. */
const modelAccessories: (Pick<LibraryEntry, 'kind' | 'name' | 'variant_by' | 'variants'> & {
  words: string[]
})[] = [
  {
    kind: 'cover',
    name: 'Cover',
    words: ['cover', 'case'],
    variant_by: 'color',
    variants: ['Black', 'Clear', 'Blue', 'Green', 'Red', 'Pink'],
  },
  {
    kind: 'glass',
    name: 'Glass Protector',
    words: ['glass', 'protector'],
    variant_by: 'other',
    variants: ['Clear', '9D', 'Matte', 'Privacy'],
  },
  { kind: 'battery', name: 'Battery', words: ['battery'], variant_by: 'other', variants: [] },
  { kind: 'charger', name: 'Charger', words: ['charger'], variant_by: 'color', variants: [] },
]

/**
 * Lists an accessory for every phone model that a search names. For example, "iphone 15 cover" finds "iPhone 15 Cover" and "iPhone
 * 15 Pro Cover".
 */
async function listModelAccessories(
  tx: Transaction,
  shop: string,
  typedWords: string[],
  limit: number,
): Promise<LibraryEntry[]> {
  // Require four letters, because "pro" is part of a model name and not the beginning of "protector".
  const startsAnyWord = (words: string[], typedWord: string) =>
    typedWord.length >= 4 && words.some((word) => word.startsWith(typedWord))
  const accessory = modelAccessories.find(({ words }) =>
    typedWords.some((typedWord) => startsAnyWord(words, typedWord)),
  )
  const typedModelWords = typedWords.filter(
    (typedWord) => accessory && !startsAnyWord(accessory.words, typedWord),
  )
  if (!accessory || !typedModelWords.length) return []
  const models = await tx.list<{ name: string }>(sql`
    select brand.name || ' ' || model.name as name from model join brand on brand.id = brand_id
    where (model.shop_id = ${shop} or model.shop_id is null) and model.category is distinct from 'watch'
      and ${matchesGoodsSearchSql(typedModelWords.join(' '), { words: modelWordsSql })}
    order by length(model.name), brand.position, model.position limit ${limit}`)
  const { kind, variant_by, variants } = accessory
  return models.map(({ name }) => ({
    name: `${name} ${accessory.name}`,
    kind,
    brand: null,
    variant_by,
    variants,
    details: { compatible: name },
  }))
}
