/*
 * Writes a list as an Excel workbook. `sheets.ts` runs this in a thread of its own; it is plain JavaScript because Node 20
 * loads nothing else there.
 */
import { parentPort, workerData } from 'node:worker_threads'
import writeExcelFile from 'write-excel-file/node'

const { title, isUrdu, columns, rows, sums } = workerData

const write = (cell, column, style) => {
  if (cell === null || cell === '') return null
  if (column?.kind === 'money' && typeof cell === 'number')
    return { ...style, value: cell / 100, type: Number, format: cell % 100 ? '#,##0.00' : '#,##0' }
  if (column?.kind === 'day')
    return { ...style, value: new Date(`${cell}T00:00:00Z`), type: Date, format: 'dd-mm-yyyy' }
  // Typed as a text, it is none of the workbook's formulas, whatever it begins with.
  return { ...style, value: String(cell), type: String }
}
const bold = { fontWeight: 'bold' }
const widths = { text: 28, code: 18, money: 14, day: 12 }

const workbook = writeExcelFile(
  [
    columns.map(({ name }) => ({ ...bold, value: name, type: String })),
    ...rows.map(({ cells, gone }) =>
      cells.map((cell, at) => write(cell, columns[at], gone ? { strikethrough: true } : {})),
    ),
    ...sums.map((cells) => cells.map((cell, at) => write(cell, columns[at], bold))),
  ],
  {
    sheet: title.slice(0, 31),
    columns: columns.map(({ kind }) => ({ width: widths[kind] })),
    stickyRowsCount: 1,
    rightToLeft: isUrdu,
  },
)
parentPort.postMessage(await workbook.toBuffer())
