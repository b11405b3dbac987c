import { readFileSync } from 'node:fs'
import type { VariantAttribute } from '../../../contract/accessories/values.ts'
import type { LibraryItem } from '../../../contract/accessories/variants.ts'

export type LibraryEntry = Omit<LibraryItem, 'have'>

const splitList = (text = '') => text.split(',').flatMap((part) => part.trim() || [])

const tables = readFileSync(new URL('things.txt', import.meta.url), 'utf8')
  .replace(/^#.*/gm, '')
  .trim()
  .split(/\n(?=\S)/)
  .map((table) => {
    const [head, ...lines] = table.split('\n')
    const [kind = '', brands, variantText = ''] = head!.split('|').map((column) => column.trim())
    const [variantAttribute, variants] = variantText.split(':')
    return {
      kind,
      brands,
      names: splitList(lines.join()),
      variant_by: (variantAttribute || 'color') as VariantAttribute,
      variants: splitList(variants),
    }
  })
const phoneModels = tables.find(({ kind }) => kind === 'phones')!.names

/** All entries of the library, generated from the tables in `things.txt`. */
export const libraryEntries: LibraryEntry[] = tables.flatMap(({ brands, names, ...table }) =>
  names.flatMap((name): LibraryEntry[] =>
    brands === 'for phones'
      ? phoneModels.map((phone) => ({
          ...table,
          name: `${phone} ${name}`,
          brand: null,
          details: { compatible: phone },
        }))
      : splitList(brands).map((brand) => ({
          ...table,
          ...(brand === '-' ? { name, brand: null } : { name: `${brand} ${name}`, brand }),
          details: parseDetails(name),
        })),
  ),
)

function parseDetails(name: string): LibraryEntry['details'] {
  const matches = {
    wattage: /^[\d.]+W\b/.exec(name),
    connector: /(Type-C|Micro USB|Lightning|3\.5mm)( to (Type-C|Lightning|HDMI|AUX))?/.exec(name),
    capacity: /\d+(mAh|GB|TB)/.exec(name),
    size: /\d+(cm|ft)/.exec(name),
    compatible: /^(iPhone|iPad|Galaxy|AirPods).*?(?= (Cover|Glass))/.exec(name),
  }
  return Object.fromEntries(
    Object.entries(matches).flatMap(([detail, match]) => (match ? [[detail, match[0]]] : [])),
  )
}
