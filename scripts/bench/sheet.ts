import writeExcelFile from 'write-excel-file/node'
import type { Luck } from '../demo/luck.ts'
import { newImei } from './trade.ts'

const models = [
  ['Samsung', 'Galaxy A15'],
  ['Xiaomi', 'Redmi 12'],
  ['Apple', 'iPhone 13'],
  ['Zorbo', 'Z1'],
]

/** A workbook as the import page sends it. Half of its phones are old stock, the others come from ten suppliers. */
export async function sheetOfPhones(luck: Luck, count: number): Promise<FormData> {
  const phones = Array.from({ length: count }, (_, row) => [
    newImei(luck),
    ...luck.pick(models),
    luck.pick(['Used', 'Box pack']),
    luck.round(20_000, 120_000, 500),
    ...(row % 2 ? [] : [`Traders ${row % 20}`, `039100000${10 + (row % 20)}`]),
  ])
  const headings = ['imei1', 'brand', 'model', 'condition', 'cost', 'supplier_name', 'supplier_phone']
  const bytes = await writeExcelFile([headings, ...phones]).toBuffer()
  const form = new FormData()
  form.set('create_catalogue', 'true')
  form.set('file', new Blob([new Uint8Array(bytes)]), 'phones.xlsx')
  return form
}
