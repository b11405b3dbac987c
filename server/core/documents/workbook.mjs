/*
 * Writes rows as an Excel workbook. `spreadsheets.ts` runs this in a process of its own; it is plain JavaScript because
 * Node 20 loads nothing else there.
 */
import writeExcelFile from 'write-excel-file/node'
import { answer, given } from '../aside.mjs'

const { sheets, isUrdu, decimals } = given

const bold = { fontWeight: 'bold' }
const looks = {
  title: { ...bold, fontSize: 13 },
  head: { ...bold, backgroundColor: '#EEEEEE', bottomBorderStyle: 'thin' },
  group: bold,
  strong: bold,
  subtotal: bold,
  total: { ...bold, topBorderStyle: 'thin' },
  gone: { textDecoration: { strikethrough: true } },
}
const numbers = ['money', 'count', 'percent']

function writeCell(value, kind, look) {
  const style = looks[look]
  if (value === null) return look === 'total' ? style : null
  if (look === 'head')
    return { ...style, value, type: String, align: numbers.includes(kind) ? 'right' : undefined }
  if (kind === 'percent') return { ...style, value: value / 100, type: Number, format: '0.0%' }
  if (typeof value === 'number') {
    const isExact = !Number.isInteger(value) || (kind === 'money' && decimals === 2)
    return { ...style, value, type: Number, format: isExact ? '#,##0.00' : '#,##0' }
  }
  // A workbook knows no time zones: the shop's clock goes in as it reads.
  const date = (iso, format) => ({ ...style, value: new Date(iso), type: Date, format, align: 'left' })
  if (kind === 'day') return date(`${value}T00:00:00Z`, 'dd-mm-yyyy')
  if (kind === 'moment') return date(`${value.replace(' ', 'T')}:00Z`, 'dd-mm-yyyy hh:mm')
  // Typed as a text, it is none of the workbook's formulas, whatever it begins with. A cell holds no more letters.
  return { ...style, value: value.slice(0, 32_000), type: String, wrap: value.includes('\n') }
}

/** As wide as what stands in them. Titles and sentences run on over the empty cells beside them. */
function measureColumns(rows) {
  const widths = []
  for (const { values } of rows.filter(({ kinds }) => kinds))
    for (const [at, value] of values.entries()) {
      const letters = typeof value === 'number' ? value.toFixed(2).length * 1.25 : (value?.length ?? 0)
      widths[at] = Math.max(widths[at] ?? 8, Math.min(letters + 3, 48))
    }
  return widths.map((width) => ({ width }))
}

const names = new Set()

/** Excel refuses a workbook in which a sheet's name is long, has certain signs or comes twice. */
function nameSheet(wanted) {
  const plain = wanted.replace(/[[\]/\\:*?'\s]+/g, ' ').trim()
  let name = plain.slice(0, 31)
  for (let copy = 2; !name || names.has(name.toLowerCase()); copy++) name = `${plain.slice(0, 27)} ${copy}`
  names.add(name.toLowerCase())
  return name
}

const workbook = writeExcelFile(
  sheets.map(({ name, rows }) => {
    const heads = rows.flatMap(({ look }, at) => (look === 'head' ? at + 1 : []))
    return {
      sheet: nameSheet(name),
      data: rows.map(({ values, kinds, look }) =>
        values.map((value, at) => writeCell(value, kinds?.[at], look)),
      ),
      columns: measureColumns(rows),
      // The names of the columns stay in sight, unless what stands above them would fill the window.
      stickyRowsCount: heads.length === 1 && heads[0] <= 10 ? heads[0] : undefined,
      rightToLeft: isUrdu,
    }
  }),
)
answer(await workbook.toBuffer())
