/*
 * Reads an uploaded workbook or CSV file into texts. Anybody can upload any file, so `upload.ts` runs this code in a process of
 * its own, with little memory and time.
 */
import { strFromU8, unzipSync, zipSync } from 'fflate'
import Papa from 'papaparse'
import readWorkbook from 'read-excel-file/universal'
import { answer, given } from '../../core/child-process.mjs'

const { bytes, maxLines } = given

// A sheet with two thousand full rows needs only about 2 MB.
const maxUnpackedBytes = 40 * 1024 * 1024
// Enough for a sheet of ten columns with a stray cell in the last possible row.
const maxCells = 12_000_000
const maxColumns = 100
const maxLetters = 10 * 1024 * 1024
// An empty cell takes the server as long as this many letters.
const lettersPerCell = 10

class TooLarge extends Error {}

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
      if (unpacked > maxUnpackedBytes) throw new TooLarge()
      return true
    },
  })
  for (const [name, part] of Object.entries(parts))
    if (/worksheets\//.test(name)) checkCellCount(strFromU8(part))
  const sheets = await readWorkbook(new Blob([zipSync(parts, { level: 0 })]))
  const merged = mergedCells(parts)
  return sheets.map(({ sheet, data }, index) => ({
    name: sheet,
    rows: data,
    merged: merged[index],
    canHaveLostLetters: false,
  }))
}

const attribute = (tag, name) => new RegExp(`[\\s:]${name}\\s*=\\s*["']([^"']*)`).exec(tag)?.[1] ?? ''

/**
 * For each sheet, the cells that are merged over several rows, such as `B2:B4`. The library returns their text only for the first
 * of these rows.
 */
function mergedCells(parts) {
  const textOf = (name) => strFromU8(parts[name] ?? new Uint8Array())
  const files = new Map(
    [...textOf('xl/_rels/workbook.xml.rels').matchAll(/<(?:\w+:)?Relationship\s[^>]*/g)].map(([tag]) => [
      attribute(tag, 'Id'),
      attribute(tag, 'Target').replace(/^(\/?xl\/)?/, 'xl/'),
    ]),
  )
  return [...textOf('xl/workbook.xml').matchAll(/<(?:\w+:)?sheet\s[^>]*/g)].map(([tag]) =>
    [...textOf(files.get(attribute(tag, 'id'))).matchAll(/<(?:\w+:)?mergeCell\s[^>]*/g)].flatMap(([tag]) => {
      const [, left, top, right, bottom] = /^([A-Z]+)(\d+):([A-Z]+)(\d+)$/.exec(attribute(tag, 'ref')) ?? []
      return top === bottom
        ? []
        : { left: columnNo(left), top: Number(top), right: columnNo(right), bottom: Number(bottom) }
    }),
  )
}

const columnNo = (letters) => [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)

/** Refuses a sheet with too many cells. The library reserves memory for every cell up to the last one, even if they are empty. */
function checkCellCount(xml) {
  let [rows, columns] = [0, 0]
  for (const [, cellReference] of xml.matchAll(/\sr\s*=\s*["']([^"']*)["']/g)) {
    const [, letters, number] = /^([A-Z]{0,3})(\d{0,7})$/.exec(cellReference) ?? []
    if (number === undefined) throw new TooLarge()
    rows = Math.max(rows, number)
    columns = Math.max(columns, columnNo(letters))
  }
  if (rows * columns > maxCells) throw new TooLarge()
}

function readCsv() {
  const { text, canHaveLostLetters } = decode()
  if (text.includes('\0')) throw new Error('Not a text')
  // Find the separator of the columns in the headings: the rows below may have commas in their amounts.
  const [, declaredSeparator, body] = /^(?:sep=(.)\r?\n)?(.*)$/s.exec(text)
  const headings = body.trimStart().split(/[\r\n]/, 1)[0]
  const [likelySeparator] = [',', ';', '\t'].sort(
    (a, b) => headings.split(b).length - headings.split(a).length,
  )
  const { data, errors } = Papa.parse(body, { delimiter: declaredSeparator ?? likelySeparator })
  // A quotation mark that is never closed would swallow all rows after it.
  if (errors.some(({ code }) => code === 'MissingQuotes')) throw new Error('Open quote')
  // Remove the apostrophe that our own exports put before a text that looks like a formula.
  const rows = data.map((cells) => cells.map((cell) => cell.replace(/^'(?=[=+\-@])/, '')))
  return [{ name: '', rows, canHaveLostLetters }]
}

/**
 * Decodes the file. Excel's "Unicode text" is UTF-16, and its ordinary CSV uses a Windows code page. In the Urdu code page,
 * several letters in a row are above ASCII. `canHaveLostLetters`: letters that the code page lacks may have been saved as
 * question marks.
 */
function decode() {
  const [first, second] = bytes
  const read = (code, canHaveLostLetters = false) => ({
    text: new TextDecoder(code).decode(bytes),
    canHaveLostLetters,
  })
  if ((first === 0xff && second === 0xfe) || (first && second === 0)) return read('utf-16le')
  if ((first === 0xfe && second === 0xff) || (first === 0 && second)) return read('utf-16be')
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    return { text, canHaveLostLetters: text.length === bytes.length }
  } catch {
    const isUrdu = /[\x80-\xff]{3}/.test(Buffer.from(bytes).toString('latin1'))
    return read(isUrdu ? 'windows-1256' : 'windows-1252', true)
  }
}

function toText(cell) {
  // biome-ignore lint/plugin: a spreadsheet's dates are reckoned in UTC
  if (cell instanceof Date) return cell.toJSON()?.slice(0, 10) ?? '?'
  // Keep 15 digits, as spreadsheet programs do: an IMEI stays complete, and a formula's result loses its rounding error.
  if (typeof cell === 'number') return String(Number(cell.toPrecision(15)))
  return String(cell ?? '').trim()
}

/**
 * Returns the rows that aren't empty, each with its row number, and with the columns (`mergedIndexes`) in which its cell is
 * merged with other rows.
 */
function toLines(rows, merged = []) {
  const lines = []
  const mergesWithText = merged.filter(({ top, left }) => toText(rows[top - 1]?.[left - 1]))
  for (let index = 0; index < rows.length && lines.length < maxLines; index++) {
    const cells = rows[index].slice(0, maxColumns).map(toText)
    if (!cells.some(Boolean)) continue
    const mergesOfRow = mergesWithText.filter(({ top, bottom }) => top <= index + 1 && index + 1 <= bottom)
    const isMerged = (_, column) =>
      mergesOfRow.some(({ left, right }) => left <= column + 1 && column + 1 <= right)
    lines.push({
      rowNumber: index + 1,
      cells,
      mergedIndexes: cells.flatMap((cell, index) => (isMerged(cell, index) ? index : [])),
    })
  }
  return lines
}

async function readTabs() {
  const isArchive = bytes[0] === 0x50 && bytes[1] === 0x4b && bytes[2] === 3
  const tabs = (isArchive ? await readExcel() : readCsv()).map(
    ({ name, rows, merged, canHaveLostLetters }) => ({
      name,
      canHaveLostLetters,
      lines: toLines(rows, merged),
    }),
  )
  // Count the text of every cell: a workbook stores a text only once, however many cells show it.
  let letters = 0
  for (const { cells } of tabs.flatMap(({ lines }) => lines))
    for (const { length } of cells) letters += lettersPerCell + length
  if (letters > maxLetters) throw new TooLarge()
  return tabs
}

answer(await readTabs().catch((error) => (error instanceof TooLarge ? 'bulk_too_large' : 'bulk_unreadable')))
