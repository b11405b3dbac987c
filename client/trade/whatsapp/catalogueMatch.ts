import type { CatalogueModel } from '../../../contract/catalogue.ts'
import { queryString } from '../../foundation/connection/queries.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import type { DeviceFormLine } from '../../stock/form/line.ts'
import type { ParsedEntry } from './parse.ts'

interface NamedRow {
  id: string
  name: string
}

const normalizeName = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')
const returnEmpty = () => []

/** Finds the brand, model and storage of a message in the catalogue. The user chooses the rest in the form. */
export async function findInCatalogue({ mobile, storage }: ParsedEntry): Promise<Partial<DeviceFormLine>> {
  const [brands, storages] = await Promise.all([
    mobile ? apiGet('/api/v1/catalogue/brands').catch(returnEmpty) : [],
    storage ? apiGet('/api/v1/catalogue/storages').catch(returnEmpty) : [],
  ])
  const namedBrand = matchBrand(mobile ?? '', brands)
  const models = namedBrand
    ? await apiGet(`/api/v1/catalogue/models?brand_id=${namedBrand.id}`).catch(returnEmpty)
    : await searchModels(mobile ?? '')
  const model = matchModel(mobile ?? '', namedBrand, models)
  const brand = namedBrand ?? brands.find(({ id }) => id === model?.brand_id)
  const matchingStorage = storages.find(({ name }) => normalizeName(name) === normalizeName(storage ?? ''))
  return {
    ...(brand && { brand_id: brand.id, brand_name: brand.name }),
    ...(model && { model_id: model.id, model_name: model.name }),
    ...(matchingStorage && { storage_id: matchingStorage.id }),
  }
}

/** Searches models without a brand. In "a26 8/256 used", it drops words from the end until something is found. */
async function searchModels(text: string): Promise<CatalogueModel[]> {
  const words = text.split(/\s+/).slice(0, 6)
  for (; words.join(''); words.pop()) {
    const q = words.join(' ')
    const models = await apiGet(`/api/v1/catalogue/models${queryString({ q })}`).catch(returnEmpty)
    if (models.length) return models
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

export function matchBrand(text: string, brands: NamedRow[]) {
  const words = text.toLowerCase().split(/[^a-z0-9]+/)
  const seriesBrand = words.map((word) => brandOfSeries.get(word)).find(Boolean)
  return findLongestMatches(brands, ({ name }) =>
    [normalizeName(name)].filter(
      (brand) => brand.length >= 2 && (normalizeName(text).includes(brand) || brand === seriesBrand),
    ),
  )[0]
}

export function matchModel<Model extends NamedRow>(
  text: string,
  brand: NamedRow | undefined,
  models: Model[],
) {
  const messageText = expandShortForms(text).replace(/\d+(\s*\/\s*|\+)\d+/g, ';')
  // OnePlus is often written as "One plus". Without this spelling, "One plus 8" would match the model "One".
  const spacedBrand = [...normalizeName(brand?.name ?? '')].join(' ')
  const matches = findLongestMatches(models, ({ name }) =>
    [name, name.replace(/^(galaxy|redmi|iphone)\s*/i, ''), `${spacedBrand} ${name}`]
      .filter(
        (spelling) => normalizeName(spelling).length >= 3 && buildNamePattern(spelling).test(messageText),
      )
      .map((spelling) => normalizeName(expandShortForms(spelling))),
  )
  // Without a brand the model must be unique: several brands have an A15.
  return brand || matches.length === 1 ? matches[0] : undefined
}

/** Spells out short forms such as "S23+" and "13 pm". */
const expandShortForms = (text: string) =>
  text
    .toLowerCase()
    .replace(/\b\+(?!\d)/g, ' plus')
    .replace(/(\d) *pm\b/g, '$1 pro max')
/**
 * Matches a model's name with or without spaces, but only as a whole: "A5 4/64" isn't an A54, "Camon 18 purple" isn't an 18P, and
 * an S23 isn't an S23+.
 */
function buildNamePattern(name: string) {
  const parts = expandShortForms(name).match(/[a-z]+|\d+/g) ?? []
  return new RegExp(`${parts.join('[^a-z0-9]*')}${/\d$/.test(name) ? '(?![a-z0-9])' : '(?![a-z])'}`)
}

/** Returns the rows with the longest matching name: "iPhone 13 Pro" also contains "iPhone 13". */
function findLongestMatches<Row extends NamedRow>(rows: Row[], matchingNames: (row: Row) => string[]): Row[] {
  const matches = rows.flatMap((row) => matchingNames(row).map(({ length }) => ({ row, length })))
  const maxLength = Math.max(...matches.map(({ length }) => length))
  return [...new Set(matches.flatMap(({ row, length }) => (length === maxLength ? [row] : [])))]
}
