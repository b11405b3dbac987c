import { readFileSync } from 'node:fs'
import type { VariantWay } from '../../../contract/accessories/values.ts'
import type { LibraryItem } from '../../../contract/accessories/variants.ts'

export type Thing = Omit<LibraryItem, 'have'>

const parted = (text = '') => text.split(',').flatMap((part) => part.trim() || [])

const tables = readFileSync(new URL('things.txt', import.meta.url), 'utf8')
  .replace(/^#.*/gm, '')
  .trim()
  .split(/\n(?=\S)/)
  .map((table) => {
    const [head, ...lines] = table.split('\n')
    const [kind = '', brands, comesIn = ''] = head!.split('|').map((column) => column.trim())
    const [way, variants] = comesIn.split(':')
    return {
      kind,
      brands,
      names: parted(lines.join()),
      variant_by: (way || 'color') as VariantWay,
      variants: parted(variants),
    }
  })
const phones = tables.find(({ kind }) => kind === 'phones')!.names

/** All entries of the library, generated from the tables in `things.txt`. */
export const things: Thing[] = tables.flatMap(({ brands, names, ...table }) =>
  names.flatMap((name): Thing[] =>
    brands === 'for phones'
      ? phones.map((phone) => ({
          ...table,
          name: `${phone} ${name}`,
          brand: null,
          details: { compatible: phone },
        }))
      : parted(brands).map((brand) => ({
          ...table,
          ...(brand === '-' ? { name, brand: null } : { name: `${brand} ${name}`, brand }),
          details: detailsIn(name),
        })),
  ),
)

function detailsIn(name: string): Thing['details'] {
  const found = {
    wattage: /^[\d.]+W\b/.exec(name),
    connector: /(Type-C|Micro USB|Lightning|3\.5mm)( to (Type-C|Lightning|HDMI|AUX))?/.exec(name),
    capacity: /\d+(mAh|GB|TB)/.exec(name),
    size: /\d+(cm|ft)/.exec(name),
    compatible: /^(iPhone|iPad|Galaxy|AirPods).*?(?= (Cover|Glass))/.exec(name),
  }
  return Object.fromEntries(
    Object.entries(found).flatMap(([detail, match]) => (match ? [[detail, match[0]]] : [])),
  )
}
