/*
 * Reads an uploaded workbook or CSV into texts. `upload.ts` runs this in a process of its own, with little memory and
 * time: the file is anybody's.
 */
import { strFromU8, unzipSync, zipSync } from 'fflate'
import Papa from 'papaparse'
import readWorkbook from 'read-excel-file/universal'
import { answer, given } from '../../core/child-process.mjs'

const { bytes, mostRows } = given

// Two thousand full rows unpack to about 2 MB.
const mostUnpacked = 40 * 1024 * 1024
// A cell that strayed into the last row of a sheet with ten columns.
const mostPlaces = 12_000_000
const mostColumns = 100
const mostLetters = 10 * 1024 * 1024
// The server takes in an empty cell no faster than these.
const lettersPerCell = 10

class TooLarge extends Error {}

/** Nothing is unpacked beyond the size that the archive declares, and the reader is given only what was counted. */
async function readExcel() {
  let unpacked = 0
  const parts = unzipSync(bytes, {
    filter({ name, size, originalSize }) {
      if (!/\.(xml|rels)$/.test(name)) return false
      unpacked += Math.max(size, originalSize)
      if (unpacked > mostUnpacked) throw new TooLarge()
      return true
    },
  })
  for (const [name, part] of Object.entries(parts))
    if (/worksheets\//.test(name)) checkPlaces(strFromU8(part))
  const sheets = await readWorkbook(new Blob([zipSync(parts, { level: 0 })]))
  const merged = mergedCells(parts)
  return sheets.map(({ sheet, data }, at) => ({
    name: sheet,
    rows: data,
    merged: merged[at],
    isPlain: false,
  }))
}

const attribute = (tag, name) => new RegExp(`[\\s:]${name}\\s*=\\s*["']([^"']*)`).exec(tag)?.[1] ?? ''

/** For each sheet, in the workbook's order, what is merged over several rows: `B2:B4`. The reader gives it to the first of them alone. */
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

/** The reader makes room for every place up to the last that the sheet names, whatever stands there. */
function checkPlaces(xml) {
  let [rows, columns] = [0, 0]
  for (const [, place] of xml.matchAll(/\sr\s*=\s*["']([^"']*)["']/g)) {
    const [, letters, number] = /^([A-Z]{0,3})(\d{0,7})$/.exec(place) ?? []
    if (number === undefined) throw new TooLarge()
    rows = Math.max(rows, number)
    columns = Math.max(columns, columnNo(letters))
  }
  if (rows * columns > mostPlaces) throw new TooLarge()
}

function readCsv() {
  const { text, isPlain } = decode()
  if (text.includes('\0')) throw new Error('Not a text')
  // The headings say what parts the columns: the rows below may hold commas in their amounts.
  const [, said, body] = /^(?:sep=(.)\r?\n)?(.*)$/s.exec(text)
  const headings = body.trimStart().split(/[\r\n]/, 1)[0]
  const [likely] = [',', ';', '\t'].sort((a, b) => headings.split(b).length - headings.split(a).length)
  const { data, errors } = Papa.parse(body, { delimiter: said ?? likely })
  // A quote that is never closed swallows all the rows after it.
  if (errors.some(({ code }) => code === 'MissingQuotes')) throw new Error('Open quote')
  // Our own exports guard what begins like a formula.
  const rows = data.map((cells) => cells.map((cell) => cell.replace(/^'(?=[=+\-@])/, '')))
  return [{ name: '', rows, isPlain }]
}

/**
 * Excel's "Unicode text" is UTF-16, and its plain "CSV" is in the code page of Windows: where that knows Urdu, whole words are beyond
 * ASCII. A letter that the code page doesn't know was saved as a question mark.
 */
function decode() {
  const [first, second] = bytes
  const read = (code, isPlain = false) => ({ text: new TextDecoder(code).decode(bytes), isPlain })
  if ((first === 0xff && second === 0xfe) || (first && second === 0)) return read('utf-16le')
  if ((first === 0xfe && second === 0xff) || (first === 0 && second)) return read('utf-16be')
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    return { text, isPlain: text.length === bytes.length }
  } catch {
    const isUrdu = /[\x80-\xff]{3}/.test(Buffer.from(bytes).toString('latin1'))
    return read(isUrdu ? 'windows-1256' : 'windows-1252', true)
  }
}

function toText(cell) {
  // biome-ignore lint/plugin: a spreadsheet's dates are reckoned in UTC
  if (cell instanceof Date) return cell.toJSON()?.slice(0, 10) ?? '?'
  // Fifteen digits are what a spreadsheet shows: an IMEI stays whole, and a formula loses its crumbs.
  if (typeof cell === 'number') return String(Number(cell.toPrecision(15)))
  return String(cell ?? '').trim()
}

/** The rows that hold something, each with its number, and with the columns of which it shares a filled cell with other rows. */
function toLines(rows, merged = []) {
  const lines = []
  const filled = merged.filter(({ top, left }) => toText(rows[top - 1]?.[left - 1]))
  for (let at = 0; at < rows.length && lines.length < mostRows; at++) {
    const cells = rows[at].slice(0, mostColumns).map(toText)
    if (!cells.some(Boolean)) continue
    const shared = filled.filter(({ top, bottom }) => top <= at + 1 && at + 1 <= bottom)
    const isShared = (_, column) =>
      shared.some(({ left, right }) => left <= column + 1 && column + 1 <= right)
    lines.push({ no: at + 1, cells, shared: cells.flatMap((cell, at) => (isShared(cell, at) ? at : [])) })
  }
  return lines
}

async function readPages() {
  const isArchive = bytes[0] === 0x50 && bytes[1] === 0x4b && bytes[2] === 3
  const pages = (isArchive ? await readExcel() : readCsv()).map(({ name, rows, merged, isPlain }) => ({
    name,
    isPlain,
    lines: toLines(rows, merged),
  }))
  // A workbook holds a text once, however many cells show it.
  let letters = 0
  for (const { cells } of pages.flatMap(({ lines }) => lines))
    for (const { length } of cells) letters += lettersPerCell + length
  if (letters > mostLetters) throw new TooLarge()
  return pages
}

answer(await readPages().catch((error) => (error instanceof TooLarge ? 'bulk_too_large' : 'bulk_unreadable')))
