import { ModelRequest, NamedRequest, StorageRequest } from '../../../contract/catalogue.ts'
import type { DeviceCategory } from '../../../contract/stock/values.ts'
import { findName, findOrCreateName } from '../../catalogue/catalogue.ts'
import type { Chunk } from '../chunks.ts'
import { normalizeCell } from '../columns.ts'
import type { Row } from '../row.ts'

type Table = 'brand' | 'model' | 'storage' | 'colour'
type Name = { name: string; brand_id?: string }

interface NamedUnit {
  row: Row
  names: Record<Table, string | null>
  device: { category: DeviceCategory }
}

/** Sets the ids of the brand, model, storage and colour on the device of each valid row, and adds new names to the catalogue. */
export async function resolveCatalogueNames(chunk: Chunk, units: NamedUnit[]) {
  const { tx, asker, options, created, known, inChunk, save } = chunk
  const keyOf = (table: Table, { name, brand_id }: Name) => `${table} ${brand_id} ${name}`

  // Cache the ids: thousands of rows use the same few dozen names.
  async function find(table: Table, name: Name) {
    const key = keyOf(table, name)
    const id = (inChunk.get(key) as string) ?? (await findName(tx, asker.shop, table, name))?.id ?? null
    if (id) inChunk.set(key, id)
    return id
  }

  for (const { row, names, device } of units) {
    if (!row.isSound) continue
    const size = names.storage === null ? undefined : parseStorage(row, names.storage)
    const brand_id = await find('brand', { name: names.brand! })
    // Also search for the model without the brand: "Samsung Galaxy A15" is the "Galaxy A15" of Samsung.
    const short = names.model!.toLowerCase().startsWith(`${names.brand!.toLowerCase()} `)
      ? names.model!.slice(names.brand!.length).trim()
      : names.model!
    const found = {
      brand_id,
      model_id:
        brand_id &&
        ((await find('model', { name: short, brand_id })) ??
          (await find('model', { name: names.model!, brand_id }))),
      storage_id: size ? await find('storage', size) : null,
      colour_id: names.colour && (await find('colour', { name: names.colour })),
    }
    const missing = (['brand', 'model', 'storage', 'colour'] as const).filter(
      (table) => names[table] && !found[`${table}_id`],
    )
    if (!options.create_catalogue && row.isSound)
      for (const table of missing)
        row.fail(table, `"${names[table]}" is not in your list.`, `"${names[table]}" آپ کی فہرست میں نہیں۔`)
    if (missing.length)
      await save([row], async () => {
        const add = async (table: Table, name: Name) => (await findOrCreateName(tx, asker, table, name)).id
        found.brand_id ??= await add('brand', NamedRequest.parse({ name: names.brand }))
        found.model_id ??= await add(
          'model',
          ModelRequest.parse({ name: short, brand_id: found.brand_id, category: device.category }),
        )
        if (size) found.storage_id ??= await add('storage', StorageRequest.parse(size))
        if (names.colour) found.colour_id ??= await add('colour', NamedRequest.parse({ name: names.colour }))
        // Count each new name only once. A check doesn't save new names, so a later row with the same name may add it again.
        const added = missing.filter((table) => !known.has(newNameOf(table, names)))
        for (const table of added) known.set(newNameOf(table, names), table)
        if (added.includes('brand')) created.brands++
        if (added.includes('model')) created.models++
        const newNames = added.map((table) => names[table]).join(', ')
        if (newNames) row.note(`New in your list: ${newNames}.`, `آپ کی فہرست میں نیا: ${newNames}`)
      })
    Object.assign(device, found)
  }
}

const newNameOf = (table: Table, names: NamedUnit['names']) =>
  normalizeCell(`${table} ${table === 'model' ? names.brand : ''} ${names[table]}`)

/** Parses a storage size such as "128", "128 gb", "1TB", or "4/128" with the RAM in front. */
function parseStorage(row: Row, typed: string) {
  const [, number, unit = 'GB'] =
    /^(?:\d\d?\s*(?:GB)?\s*[/+]\s*)?([1-9]\d{0,3})\s*([GT]B)?$/.exec(typed.toUpperCase()) ?? []
  if (number) return { name: number + unit, gigabytes: Number(number) * (unit === 'TB' ? 1024 : 1) }
  return row.fail('storage', 'write a size such as 128GB.', 'سائز ایسے لکھیں: 128GB')
}
