import type { LibraryItem } from '../../../contract/accessories/variants.ts'
import { goodsText, goodsWords, rankMatch } from '../../../contract/search.ts'
import { holdsGoodsWords, modelWords } from '../../catalogue/goods-search.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { isListed } from '../item-sql.ts'
import { type Thing, things } from './things.ts'

export const library = defineRoutes((on) => {
  on.get('/accessories/library', { who: shopStaff }, searchLibrary)
})

const searched = things
  .map((thing) => ({
    thing,
    words: `${goodsText(thing.name)}\t${goodsText(thing.kind.replaceAll('_', ' '))}`,
    length: thing.name.split(' ').length,
  }))
  .sort((one, other) => one.length - other.length)

/** Searches the built-in library. Results whose name matches come before those found by a synonym. */
async function searchLibrary(
  tx: Transaction,
  asker: Asker,
  { q, limit }: RequestTo<'GET /accessories/library'>,
): Promise<LibraryItem[]> {
  const words = goodsWords(q)
  if (!words.length) return []
  const near = searched.map((one) => ({ ...one, near: rankMatch(words, one) }))
  const found = [2, 1].flatMap((wanted) => near.flatMap(({ thing, near }) => (near === wanted ? thing : [])))
  const typed = words.map(({ typed }) => typed)
  const forModels = await listForModels(tx, asker.shop, typed, limit)
  // With a digit, the search is for a phone model ("iphone 15 cover"). Without one it is for a brand ("samsung charger").
  const asksModel = typed.some((word) => /\d/.test(word))
  const all = asksModel ? [...forModels, ...found] : [...found, ...forModels]
  const hits = [...new Map(all.map((thing) => [thing.name.toLowerCase(), thing]))].slice(0, limit)

  const kept = await tx.list<{ name: string }>(sql`
    select lower(name) as name from item
    where shop_id = ${asker.shop} and ${isListed} and lower(name) = any(${hits.map(([name]) => name)}::text[])`)
  return hits.map(([name, thing]) => ({ ...thing, have: kept.some((item) => item.name === name) }))
}

/** Accessories that exist for every phone model of the catalogue. */
const fittings: (Pick<Thing, 'kind' | 'name' | 'variant_by' | 'variants'> & { words: string[] })[] = [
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

async function listForModels(
  tx: Transaction,
  shop: string,
  typed: string[],
  limit: number,
): Promise<Thing[]> {
  // Require four letters, because "pro" is part of a model name and not the beginning of "protector".
  const isAmong = (words: string[], start: string) =>
    start.length >= 4 && words.some((word) => word.startsWith(start))
  const fitting = fittings.find(({ words }) => typed.some((start) => isAmong(words, start)))
  const ofModel = typed.filter((start) => fitting && !isAmong(fitting.words, start))
  if (!fitting || !ofModel.length) return []
  const models = await tx.list<{ name: string }>(sql`
    select brand.name || ' ' || model.name as name from model join brand on brand.id = brand_id
    where (model.shop_id = ${shop} or model.shop_id is null) and model.category is distinct from 'watch'
      and ${holdsGoodsWords(ofModel.join(' '), { words: modelWords })}
    order by length(model.name), brand.position, model.position limit ${limit}`)
  const { kind, variant_by, variants } = fitting
  return models.map(({ name }) => ({
    name: `${name} ${fitting.name}`,
    kind,
    brand: null,
    variant_by,
    variants,
    details: { compatible: name },
  }))
}
