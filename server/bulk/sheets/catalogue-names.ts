import { ModelRequest, NamedRequest, StorageRequest } from '../../../contract/catalogue.ts'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import { findCatalogueRowByName, findOrCreateName } from '../../catalogue/catalogue.ts'
import type { Chunk } from '../chunks.ts'
import { normalizeCell } from '../columns.ts'
import type { Row } from '../row.ts'

const nameKinds = ['brand', 'model', 'storage', 'colour'] as const
type NameKind = (typeof nameKinds)[number]
type CatalogueName = { name: string; brand_id?: string }
type StorageSize = ReturnType<typeof parseStorage> | undefined

interface NamedUnit {
  row: Row
  names: Record<NameKind, string | null>
  device: { category: DeviceCategory }
}

/** Sets the ids of the brand, model, storage and colour on the device of each valid row, and adds new names to the catalogue. */
export async function resolveCatalogueNames(chunk: Chunk, units: NamedUnit[]) {
  for (const { row, names, device } of units) {
    if (!row.isValid) continue
    const storageSize = names.storage === null ? undefined : parseStorage(row, names.storage)
    const ids = await findCatalogueIds(chunk, names, storageSize)
    const missingKinds = nameKinds.filter((kind) => names[kind] && !ids[`${kind}_id`])
    if (!chunk.options.create_catalogue && row.isValid)
      for (const kind of missingKinds)
        row.fail(kind, `"${names[kind]}" is not in your list.`, `"${names[kind]}" آپ کی فہرست میں نہیں۔`)
    if (missingKinds.length)
      await chunk.save([row], async () => {
        await addMissingNames(chunk, ids, names, storageSize, device.category)
        reportNewNames(chunk, row, names, missingKinds)
      })
    Object.assign(device, ids)
  }
}

async function findCatalogueIds(chunk: Chunk, names: NamedUnit['names'], storageSize: StorageSize) {
  const brand_id = await findIdOfName(chunk, 'brand', { name: names.brand! })
  return {
    brand_id,
    model_id:
      brand_id &&
      ((await findIdOfName(chunk, 'model', { name: modelWithoutBrand(names), brand_id })) ??
        (await findIdOfName(chunk, 'model', { name: names.model!, brand_id }))),
    storage_id: storageSize ? await findIdOfName(chunk, 'storage', storageSize) : null,
    colour_id: names.colour && (await findIdOfName(chunk, 'colour', { name: names.colour })),
  }
}

/** Finds the id of a name. It is cached, because thousands of rows use the same few dozen names. */
async function findIdOfName({ tx, asker, chunkCache }: Chunk, kind: NameKind, catalogueName: CatalogueName) {
  const key = `${kind} ${catalogueName.brand_id} ${catalogueName.name}`
  const id =
    (chunkCache.get(key) as string) ??
    (await findCatalogueRowByName(tx, asker.shop, kind, catalogueName))?.id ??
    null
  if (id) chunkCache.set(key, id)
  return id
}

/** "Samsung Galaxy A15" is the "Galaxy A15" of Samsung. */
const modelWithoutBrand = ({ brand, model }: NamedUnit['names']) =>
  model!.toLowerCase().startsWith(`${brand!.toLowerCase()} `) ? model!.slice(brand!.length).trim() : model!

/** Adds the names that the catalogue doesn't have, and completes `ids`. */
async function addMissingNames(
  { tx, asker }: Chunk,
  ids: Awaited<ReturnType<typeof findCatalogueIds>>,
  names: NamedUnit['names'],
  storageSize: StorageSize,
  category: DeviceCategory,
) {
  const addName = async (kind: NameKind, name: CatalogueName) =>
    (await findOrCreateName(tx, asker, kind, name)).id
  ids.brand_id ??= await addName('brand', NamedRequest.parse({ name: names.brand }))
  ids.model_id ??= await addName(
    'model',
    ModelRequest.parse({ name: modelWithoutBrand(names), brand_id: ids.brand_id, category }),
  )
  if (storageSize) ids.storage_id ??= await addName('storage', StorageRequest.parse(storageSize))
  if (names.colour) ids.colour_id ??= await addName('colour', NamedRequest.parse({ name: names.colour }))
}

/** Counts each new name only once. A check doesn't save new names, so a later row with the same name may add it again. */
function reportNewNames(
  { createdCounts, seenInSheet }: Chunk,
  row: Row,
  names: NamedUnit['names'],
  missingKinds: NameKind[],
) {
  const unreportedKinds = missingKinds.filter((kind) => !seenInSheet.has(newNameKey(kind, names)))
  for (const kind of unreportedKinds) seenInSheet.set(newNameKey(kind, names), kind)
  if (unreportedKinds.includes('brand')) createdCounts.brands++
  if (unreportedKinds.includes('model')) createdCounts.models++
  const newNames = unreportedKinds.map((kind) => names[kind]).join(', ')
  if (newNames) row.note(`New in your list: ${newNames}.`, `آپ کی فہرست میں نیا: ${newNames}`)
}

const newNameKey = (kind: NameKind, names: NamedUnit['names']) =>
  normalizeCell(`${kind} ${kind === 'model' ? names.brand : ''} ${names[kind]}`)

/** Parses a storage size such as "128", "128 gb" or "1TB". */
function parseStorage(row: Row, text: string) {
  const [, number, unit = 'GB'] = /^([1-9]\d{0,3})\s*([GT]B)?$/.exec(text.toUpperCase()) ?? []
  if (number) return { name: number + unit, gigabytes: Number(number) * (unit === 'TB' ? 1024 : 1) }
  return row.fail('storage', 'write a size such as 128GB.', 'سائز ایسے لکھیں: 128GB')
}
