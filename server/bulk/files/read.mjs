/*
 * Reads an uploaded workbook or CSV file into texts. Anybody can upload any file, so `upload.ts` runs this code in a process of
 * its own, with little memory and time.
 */
import { strFromU8, unzipSync, zipSync } from 'fflate'
import Papa from 'papaparse'
import readWorkbook from 'read-excel-file/universal'
import { input, sendResult } from '../../core/child-process.mjs'

const { bytes, maxLines } = input

// A sheet with two thousand full rows needs only about 2 MB.
const maxUnpackedBytes = 40 * 1024 * 1024
// Enough for a sheet of ten columns with a stray cell in the last possible row.
const maxCells = 12_000_000
const maxColumns = 100
const maxCharacters = 10 * 1024 * 1024
// The server needs as much time for an empty cell as for this many characters.
const charactersPerCell = 10

/** An error whose message is the code of the refusal that the user gets. */
class UnreadableFile extends Error {}

/**
 * Unpacks a workbook, but never more than the size that the archive declares. The library gets only the files that were counted
 * here.
 */
async function readExcel() {
  let unpacked = 0
  const parts = unzipSync(bytes, {
    filter({ name, size, originalSize }) {
      if (!/\.(xml|rels)$/.test(name)) return false
      unpacked += Math.max(size, originalSize)
      if (unpacked > maxUnpackedBytes) throw new UnreadableFile('bulk_too_large')
      return true
    },
  })
  const worksheets = Object.keys(parts).filter((name) => /worksheets\//.test(name))
  for (const name of worksheets) checkCells(strFromU8(parts[name]))
  const sheets = await readWorkbook(new Blob([zipSync(parts, { level: 0 })]))
  return sheets.map(({ sheet, data }) => ({ name: sheet, rows: data }))
}

const columnNumber = (letters) =>
  [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)

/**
 * Refuses a sheet with too many cells: the library reserves memory for every cell up to the last one, even if they are empty. Also
 * refuses cells that are merged over several rows: their amount may belong to each row, or be the total of all.
 */
function checkCells(xml) {
  let [rows, columns] = [0, 0]
  for (const [, cellReference] of xml.matchAll(/\sr\s*=\s*["']([^"']*)["']/g)) {
    const [, letters, number] = /^([A-Z]{0,3})(\d{0,7})$/.exec(cellReference) ?? []
    if (number === undefined) throw new UnreadableFile('bulk_too_large')
    rows = Math.max(rows, number)
    columns = Math.max(columns, columnNumber(letters))
  }
  if (rows * columns > maxCells) throw new UnreadableFile('bulk_too_large')
  for (const [, top, bottom] of xml.matchAll(/mergeCell\s[^>]*ref\s*=\s*["'][A-Z]+(\d+):[A-Z]+(\d+)/g))
    if (top !== bottom) throw new UnreadableFile('bulk_merged_cells')
}

function readCsv() {
  const text = decode()
  // Find the separator of the columns in the headings: the rows below may have commas in their amounts.
  const headings = text.trimStart().split(/[\r\n]/, 1)[0]
  const [delimiter] = [',', ';', '\t'].sort((a, b) => headings.split(b).length - headings.split(a).length)
  const { data, errors } = Papa.parse(text, { delimiter })
  // A quotation mark that is never closed would swallow all rows after it.
  if (errors.some(({ code }) => code === 'MissingQuotes')) throw new Error('Open quote')
  // Remove the apostrophe that our own exports put before a text that looks like a formula.
  return [{ name: '', rows: data.map((cells) => cells.map((cell) => cell.replace(/^'(?=[=+\-@])/, ''))) }]
}

/** Decodes the file. Excel's "Unicode text" is UTF-16. Excel's ordinary CSV is refused, because it loses Urdu letters. */
function decode() {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (bytes.includes(0)) throw new Error('Not a text')
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw new UnreadableFile('bulk_letters_lost')
  }
}

function toText(cell) {
  // biome-ignore lint/plugin: a spreadsheet's dates are in UTC
  if (cell instanceof Date) return cell.toJSON()?.slice(0, 10) ?? '?'
  // Keep 15 digits, as spreadsheet programs do: an IMEI stays complete, and a formula's result loses its rounding error.
  if (typeof cell === 'number') return String(Number(cell.toPrecision(15)))
  return String(cell ?? '').trim()
}

/** Returns the rows that aren't empty, each with its row number. */
function toLines(rows) {
  const lines = []
  for (let index = 0; index < rows.length && lines.length < maxLines; index++) {
    const cells = rows[index].slice(0, maxColumns).map(toText)
    if (cells.some(Boolean)) lines.push({ rowNumber: index + 1, cells })
  }
  return lines
}

async function readTabs() {
  const isArchive = bytes[0] === 0x50 && bytes[1] === 0x4b && bytes[2] === 3
  const tabs = (isArchive ? await readExcel() : readCsv()).map(({ name, rows }) => ({
    name,
    lines: toLines(rows),
  }))
  // Count the text of every cell: a workbook stores a text only once, however many cells show it.
  let characterCount = 0
  for (const { cells } of tabs.flatMap(({ lines }) => lines))
    for (const { length } of cells) characterCount += charactersPerCell + length
  if (characterCount > maxCharacters) throw new UnreadableFile('bulk_too_large')
  return tabs
}

sendResult(
  await readTabs().catch((error) => (error instanceof UnreadableFile ? error.message : 'bulk_unreadable')),
)
