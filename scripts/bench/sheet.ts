import writeExcelFile from 'write-excel-file/node'
import type { SeededRandom } from '../demo/seeded-random.ts'

const models = [
  ['Samsung', 'Galaxy A15'],
  ['Xiaomi', 'Redmi 12'],
  ['Apple', 'iPhone 13'],
  ['Zorbo', 'Z1'],
]

/** Creates a workbook of phones. Half of them are old stock. The others come from ten suppliers. */
export const sheetOfPhones = (random: SeededRandom, imeis: string[]) =>
  toForm([
    ['imei1', 'brand', 'model', 'condition', 'cost', 'asking', 'supplier_name', 'supplier_phone'],
    ...imeis.map((imei, rowIndex) => {
      const cost = random.wholeNumber(20_000, 120_000, 500)
      const phoneCells = [imei, ...random.pick(models), random.pick(['Used', 'Box pack']), cost, cost + 3_000]
      return rowIndex % 2
        ? phoneCells
        : [...phoneCells, `Traders ${rowIndex % 20}`, `039100000${10 + (rowIndex % 20)}`]
    }),
  ])

/** Creates a workbook of sales. Every fifth buyer pays only a part, and owes the rest on his khata. */
export const sheetOfSales = (imeis: string[]) =>
  toForm([
    ['imei1', 'price', 'reason', 'paid', 'customer_name', 'customer_phone'],
    ...imeis.map((imei, rowIndex) => [
      ...[imei, 125_000, 'Known dealer'],
      ...(rowIndex % 5 ? [] : [100_000, `Buyer ${rowIndex}`, `0392${1_000_000 + rowIndex}`]),
    ]),
  ])

/** Returns the form in which the import page sends a workbook. */
async function toForm(rows: (string | number)[][]): Promise<FormData> {
  const bytes = await writeExcelFile(rows).toBuffer()
  const form = new FormData()
  form.set('create_catalogue', 'true')
  form.set('file', new Blob([new Uint8Array(bytes)]), 'sheet.xlsx')
  return form
}
