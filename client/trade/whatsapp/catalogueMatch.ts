import type { CatalogueModel } from '../../../contract/catalogue.ts'
import { queryString } from '../../foundation/connection/queries.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import type { DeviceFormLine } from '../../stock/form/line.ts'
import type { ParsedEntry } from './parse.ts'

interface Named {
  id: string
  name: string
}

const reduce = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')
const none = () => []

/** Finds the brand, model and storage of a message in the catalogue. The user chooses the rest in the form. */
export async function findInCatalogue({ mobile, storage }: ParsedEntry): Promise<Partial<DeviceFormLine>> {
  const [brands, storages] = await Promise.all([
    mobile ? apiGet('/api/v1/catalogue/brands').catch(none) : [],
    storage ? apiGet('/api/v1/catalogue/storages').catch(none) : [],
  ])
  const named = matchBrand(mobile ?? '', brands)
  const models = named
    ? await apiGet(`/api/v1/catalogue/models?brand_id=${named.id}`).catch(none)
    : await searchModels(mobile ?? '')
  const model = matchModel(mobile ?? '', named, models)
  const brand = named ?? brands.find(({ id }) => id === model?.brand_id)
  const size = storages.find(({ name }) => reduce(name) === reduce(storage ?? ''))
  return {
    ...(brand && { brand_id: brand.id, brand_name: brand.name }),
    ...(model && { model_id: model.id, model_name: model.name }),
    ...(size && { storage_id: size.id }),
  }
}

/** Searches models without a brand. In "a26 8/256 used", it drops words from the end until something is found. */
async function searchModels(text: string): Promise<CatalogueModel[]> {
  const words = text.split(/\s+/).slice(0, 6)
  for (; words.join(''); words.pop()) {
    const q = words.join(' ')
    const found = await apiGet(`/api/v1/catalogue/models${queryString({ q })}`).catch(none)
    if (found.length) return found
  }
  return []
}

/** The brands of well-known series, because nobody writes "Apple" before "iPhone". */
const brandOfSeries = new Map(
  Object.entries({
    iphone: 'apple',
    galaxy: 'samsung',
    redmi: 'xiaomi',
    poco: 'xiaomi',
    mi: 'xiaomi',
    pixel: 'google',
  }),
)

export function matchBrand(text: string, brands: Named[]) {
  const words = text.toLowerCase().split(/[^a-z0-9]+/)
  const ofSeries = words.map((word) => brandOfSeries.get(word)).find(Boolean)
  return withLongest(brands, ({ name }) =>
    [reduce(name)].filter(
      (brand) => brand.length >= 2 && (reduce(text).includes(brand) || brand === ofSeries),
    ),
  )[0]
}

export function matchModel<Model extends Named>(text: string, brand: Named | undefined, models: Model[]) {
  const said = inWords(text).replace(/\d+(\s*\/\s*|\+)\d+/g, ';')
  // OnePlus is often written as "One plus". Without this spelling, "One plus 8" would match the model "One".
  const letters = [...reduce(brand?.name ?? '')].join(' ')
  const fitting = withLongest(models, ({ name }) =>
    [name, name.replace(/^(galaxy|redmi|iphone)\s*/i, ''), `${letters} ${name}`]
      .filter((spelling) => reduce(spelling).length >= 3 && spelled(spelling).test(said))
      .map((spelling) => reduce(inWords(spelling))),
  )
  // Without a brand the model must be unique: several brands have an A15.
  return brand || fitting.length === 1 ? fitting[0] : undefined
}

/** Spells out short forms such as "S23+" and "13 pm". */
const inWords = (text: string) =>
  text
    .toLowerCase()
    .replace(/\b\+(?!\d)/g, ' plus')
    .replace(/(\d) *pm\b/g, '$1 pro max')
/**
 * Matches a model's name with or without spaces, but only as a whole: "A5 4/64" isn't an A54, "Camon 18 purple" isn't an 18P, and
 * an S23 isn't an S23+.
 */
function spelled(name: string) {
  const parts = inWords(name).match(/[a-z]+|\d+/g) ?? []
  return new RegExp(`${parts.join('[^a-z0-9]*')}${/\d$/.test(name) ? '(?![a-z0-9])' : '(?![a-z])'}`)
}

/** Returns the rows with the longest matching name: "iPhone 13 Pro" also contains "iPhone 13". */
function withLongest<Row extends Named>(rows: Row[], fitting: (row: Row) => string[]): Row[] {
  const fits = rows.flatMap((row) => fitting(row).map(({ length }) => ({ row, length })))
  const longest = Math.max(...fits.map(({ length }) => length))
  return [...new Set(fits.flatMap(({ row, length }) => (length === longest ? [row] : [])))]
}
