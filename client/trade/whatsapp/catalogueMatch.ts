import { apiGet } from '../../foundation/connection/requests.ts'
import type { DeviceFormLine } from '../../stock/form/line.ts'
import type { ParsedEntry } from './parse.ts'

interface NamedRow {
  id: string
  name: string
}

const normalizeName = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')
const returnEmptyList = () => []

/** Finds the brand, model and storage of a message in the catalogue. The user chooses the rest in the form. */
export async function findInCatalogue({
  mobile: modelText,
  storage,
}: ParsedEntry): Promise<Partial<DeviceFormLine>> {
  const [brands, storages] = await Promise.all([
    modelText ? apiGet('/api/v1/catalogue/brands').catch(returnEmptyList) : [],
    storage ? apiGet('/api/v1/catalogue/storages').catch(returnEmptyList) : [],
  ])
  const brand = matchBrand(modelText ?? '', brands)
  const models = brand
    ? await apiGet(`/api/v1/catalogue/models?brand_id=${brand.id}`).catch(returnEmptyList)
    : []
  const model = brand && matchModel(modelText!, brand, models)
  const matchingStorage = storages.find(({ name }) => normalizeName(name) === normalizeName(storage ?? ''))
  return {
    ...(brand && { brand_id: brand.id, brand_name: brand.name }),
    ...(model && { model_id: model.id, model_name: model.name }),
    ...(matchingStorage && { storage_id: matchingStorage.id }),
  }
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
  return findLongestMatch(brands, ({ name }) =>
    [normalizeName(name)].filter(
      (brandName) =>
        brandName.length >= 2 && (normalizeName(text).includes(brandName) || brandName === seriesBrand),
    ),
  )
}

export function matchModel(text: string, brand: NamedRow, models: NamedRow[]) {
  const textWithoutMemorySizes = text.replace(/\d+(\s*\/\s*|\+)\d+/g, ';')
  // OnePlus is often written as "One plus". Without this spelling, "One plus 8" would match the model "One".
  const spacedBrand = [...normalizeName(brand.name)].join(' ')
  return findLongestMatch(models, ({ name }) =>
    [name, name.replace(/^(galaxy( z)?|redmi|iphone)\s*/i, ''), `${spacedBrand} ${name}`]
      .filter(
        (spelling) => normalizeName(spelling).length >= 3 && containsName(textWithoutMemorySizes, spelling),
      )
      .map(normalizeName),
  )
}

/** Writes "+" as a word, because an S23+ is also called "S23 plus". */
const spellPlus = (text: string) => text.toLowerCase().replaceAll('+', ' plus ')

/**
 * Finds a model's name with or without spaces, but only as a whole: "A5 4/64" isn't an A54, and "Camon 18 purple" isn't an 18P. A
 * word such as "pro" or "pm" (Pro Max) after the name means another model: "Note 14 Pro plus" isn't a Note 14.
 */
function containsName(text: string, name: string) {
  const parts = spellPlus(name).match(/[a-z]+|\d+/g) ?? []
  return new RegExp(
    `\\b${parts.join('[^a-z0-9]*')}(?![a-z0-9]| *(pro|plus|max|pm|ultra|mini|lite|fe)\\b)`,
  ).test(spellPlus(text))
}

/** Returns the row with the longest matching name: "iPhone 13 Pro" also contains "iPhone 13". */
function findLongestMatch(rows: NamedRow[], findMatchingNames: (row: NamedRow) => string[]) {
  const matches = rows.flatMap((row) => findMatchingNames(row).map(({ length }) => ({ row, length })))
  return matches.sort((a, b) => b.length - a.length)[0]?.row
}
