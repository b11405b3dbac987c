/* Writes a sheet to fill in, with its Help and Lists. `downloads.ts` runs this in a process of its own. */
import writeExcelFile from 'write-excel-file/node'
import {
  getCellAddress,
  getOrderOfSiblings,
  insertElementMarkupAccordingToOrderOfSiblings as insertInOrder,
} from 'write-excel-file/utility'
import { answer, given } from '../../core/aside.mjs'

const { title, columns, rows, areSamples, room, help, isUrdu } = given

const head = (value) => ({
  value,
  type: String,
  fontWeight: 'bold',
  backgroundColor: '#E3EFE9',
  bottomBorderStyle: 'thin',
})

/**
 * Codes are handled before the null check, so an empty code cell still gets the text format and
 * keeps what is typed into it later.
 */
function writeCell(value, { kind }) {
  // As a number an IMEI shows as 3.57E+14, and a phone loses its 0. The empty cells are made ready for them.
  if (kind === 'code') return { value: value ?? '', type: String, format: '@' }
  if (value === null) return {}
  // Midnight in UTC keeps the day the same in every time zone. `toText` in `read.mjs` cuts the day
  // from the UTC date again.
  if (kind === 'day') return { value: new Date(`${value}T00:00:00Z`), type: Date, format: 'dd-mm-yyyy' }
  return typeof value === 'number' ? { value, type: Number } : { value, type: String }
}

const look = areSamples ? { backgroundColor: '#FFF2A8' } : {}
const blank = columns.map((column) => (column.kind === 'code' ? writeCell(null, column) : null))
/**
 * Row 1 holds the headings, then come the given rows and `room` blank ones. `dropDowns` takes the
 * length of this array as its last row.
 */
const data = [
  columns.map(({ heading }) => head(heading)),
  ...rows.map((row) => columns.map((column, at) => ({ ...look, ...writeCell(row[at], column) }))),
  ...Array.from({ length: room }, () => blank),
]

const lists = columns.filter(({ choices }) => choices?.length)
/**
 * Without lists, the 0 stops `Math.max` from returning -Infinity, which can't be the length of an
 * array.
 */
const longest = Math.max(0, ...lists.map(({ choices }) => choices.length))
/**
 * Row 0 has the address row 1, a single digit, so cutting one character leaves the letters: "C1"
 * gives "C", "AB1" gives "AB".
 */
const letter = (column) => getCellAddress(0, column).slice(0, -1)

/** They offer and don't refuse: a brand may be new, and the check tells better what is wrong. */
const dropDowns = lists.map((column, at) => {
  // Starts below the headings: with 3 rows and a `room` of 10, column C gets C2:C14.
  const cells = `${letter(columns.indexOf(column))}2:${letter(columns.indexOf(column))}${data.length}`
  // The position in `lists` is also the column in the tab Lists. The first list, with 4 choices,
  // becomes $A$2:$A$5.
  const source = `Lists!$${letter(at)}$2:$${letter(at)}$${column.choices.length + 1}`
  return `<dataValidation type="list" allowBlank="1" sqref="${cells}"><formula1>${source}</formula1></dataValidation>`
})
const sheetFile = 'xl/worksheets/sheet{id}.xml'
/**
 * The library calls this for each sheet, but only the one to fill in gets drop-downs. A
 * worksheet's elements have a fixed order, so they can't just be appended.
 */
const withDropDowns = (xml, { sheet }) =>
  sheet === title && lists.length
    ? insertInOrder(
        xml,
        `<dataValidations count="${lists.length}">${dropDowns.join('')}</dataValidations>`,
        getOrderOfSiblings(sheetFile, 'worksheet'),
        'worksheet',
      )
    : xml

const sheets = [
  {
    sheet: title,
    data,
    columns: columns.map(({ heading, kind }) => ({
      width: Math.max(heading.length + 4, kind === 'number' ? 10 : 20),
    })),
    stickyRowsCount: 1,
  },
  {
    sheet: 'Help',
    data: help.map(([name, text]) => [
      { value: name, type: String, fontWeight: 'bold', alignVertical: 'top' },
      { value: text, type: String, wrap: true, alignVertical: 'top' },
    ]),
    columns: [{ width: 28 }, { width: 100 }],
  },
  {
    sheet: 'Lists',
    data: [
      lists.map(({ label }) => head(label)),
      ...Array.from({ length: longest }, (_, at) => lists.map(({ choices }) => choices[at] ?? null)),
    ],
    columns: lists.map(() => ({ width: 26 })),
    stickyRowsCount: 1,
  },
]
const workbook = writeExcelFile(
  sheets.map((sheet) => ({ ...sheet, rightToLeft: isUrdu })),
  { features: [{ files: { transform: { [sheetFile]: { transform: withDropDowns } } } }] },
)
answer(await workbook.toBuffer())
