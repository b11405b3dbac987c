import { buffer } from 'node:stream/consumers'
import { inTimeSlices } from '../time-slices.ts'
import { type ZipEntry, zip } from '../zip.ts'
import { escapeHtml } from './html.ts'

/** A sheet of an Excel workbook, with just the features that this application needs. */
export interface WorkbookSheet {
  /** The name of the sheet: at most 31 characters, without []/\:*?' and different from the names of all other sheets. */
  name: string
  rows: Iterable<SheetCell[]>
  /** The column widths in characters. */
  widths: number[]
  /** The number of rows at the top that stay visible when scrolling. */
  frozenRows?: number | undefined
  dropDowns?: DropDown[]
}

/** The value of a cell. A text never becomes a formula, even if it begins with "=". */
export type SheetCell = { value: string | number | null; look?: CellStyle | undefined } | null

export interface CellStyle {
  bold?: boolean
  size?: number
  struck?: boolean
  /** A colour, such as `FFF2A8`. */
  fill?: string
  line?: 'top' | 'bottom'
  /** A number format, such as `#,##0`. */
  format?: string
  align?: 'left' | 'right' | undefined
  atTop?: boolean
  wrap?: boolean
}

/** A list of suggestions for some cells. Other values are still allowed. Both fields are ranges such as `A2:A100`. */
interface DropDown {
  cells: string
  source: string
}

/** Converts a day or time to the number that workbooks use. Pass the shop's local time, because workbooks have no time zones. */
export const toWorkbookDate = (iso: string) => Date.parse(`${iso.replace(' ', 'T')}Z`) / 86_400_000 + 25_569

/** Returns the name of a column: `A`, `Z`, `AA`. */
export const columnLetters = (at: number): string =>
  (at < 26 ? '' : columnLetters(Math.floor(at / 26) - 1)) + String.fromCharCode(65 + (at % 26))

/** Writes the workbook in pieces, with pauses for other requests. It can have half a million cells. */
export async function writeWorkbook(sheets: WorkbookSheet[], isUrdu: boolean): Promise<Buffer> {
  const looks: CellStyle[] = [{}]
  function* entries(): Generator<ZipEntry> {
    yield { path: '[Content_Types].xml', pieces: [contentTypes(sheets)] }
    yield { path: '_rels/.rels', pieces: [relations(['officeDocument', 'xl/workbook.xml'])] }
    yield { path: 'xl/workbook.xml', pieces: [workbook(sheets)] }
    const parts = sheets.map((_, at): Relation => ['worksheet', `worksheets/sheet${at + 1}.xml`])
    yield { path: 'xl/_rels/workbook.xml.rels', pieces: [relations(...parts, ['styles', 'styles.xml'])] }
    for (const [at, sheet] of sheets.entries())
      yield { path: `xl/worksheets/sheet${at + 1}.xml`, pieces: writeSheet(sheet, isUrdu, looks) }
    // Write the styles last, because only then all formats are known.
    yield { path: 'xl/styles.xml', pieces: [styles(looks)] }
  }
  return buffer(zip(entries()))
}

async function* writeSheet(
  { rows, widths, frozenRows, dropDowns = [] }: WorkbookSheet,
  isUrdu: boolean,
  looks: CellStyle[],
) {
  const numbers = new Map(looks.map((look, at) => [look, at]))
  const numberOf = (look: CellStyle) => {
    if (!numbers.has(look)) numbers.set(look, looks.push(look) - 1)
    return numbers.get(look)
  }
  const pane = frozenRows
    ? `<pane ySplit="${frozenRows}" topLeftCell="A${frozenRows + 1}" activePane="bottomLeft" state="frozen"/>`
    : ''
  const columns = widths.map(
    (width, at) => `<col min="${at + 1}" max="${at + 1}" width="${width}" customWidth="1"/>`,
  )
  let text = `${head}<worksheet xmlns="${main}"><sheetViews><sheetView${isUrdu ? ' rightToLeft="1"' : ''} workbookViewId="0">${pane}</sheetView></sheetViews>${columns.length ? `<cols>${columns.join('')}</cols>` : ''}<sheetData>`
  let no = 0
  for await (const cells of inTimeSlices(rows)) {
    no++
    text += `<row r="${no}">`
    for (const [at, cell] of cells.entries()) {
      if (!cell) continue
      const { value, look } = cell
      const place = `r="${columnLetters(at)}${no}"${look ? ` s="${numberOf(look)}"` : ''}`
      if (value === null || value === '') text += `<c ${place}/>`
      else if (typeof value === 'number') text += `<c ${place}><v>${value}</v></c>`
      // Cut the text off: a cell can't contain more characters.
      else
        text += `<c ${place} t="inlineStr"><is><t xml:space="preserve">${escapeHtml(value.slice(0, 32_000))}</t></is></c>`
    }
    text += '</row>'
    if (text.length < 100_000) continue
    yield text
    text = ''
  }
  text += '</sheetData>'
  const lists = dropDowns.map(
    ({ cells, source }) =>
      `<dataValidation type="list" allowBlank="1" sqref="${cells}"><formula1>${escapeHtml(source)}</formula1></dataValidation>`,
  )
  if (lists.length) text += `<dataValidations count="${lists.length}">${lists.join('')}</dataValidations>`
  yield `${text}</worksheet>`
}

const head = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const formats = 'http://schemas.openxmlformats.org'
const main = `${formats}/spreadsheetml/2006/main`
const documents = `${formats}/officeDocument/2006/relationships`

type Relation = [type: string, target: string]
const relations = (...all: Relation[]) =>
  `${head}<Relationships xmlns="${formats}/package/2006/relationships">${all
    .map(
      ([type, target], at) =>
        `<Relationship Id="rId${at + 1}" Type="${documents}/${type}" Target="${target}"/>`,
    )
    .join('')}</Relationships>`

function contentTypes(sheets: WorkbookSheet[]) {
  const kind = 'application/vnd.openxmlformats-officedocument.spreadsheetml'
  const parts = [
    ['workbook.xml', 'sheet.main'],
    ['styles.xml', 'styles'],
    ...sheets.map((_, at) => [`worksheets/sheet${at + 1}.xml`, 'worksheet']),
  ]
  return `${head}<Types xmlns="${formats}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${parts
    .map(([path, type]) => `<Override PartName="/xl/${path}" ContentType="${kind}.${type}+xml"/>`)
    .join('')}</Types>`
}

const workbook = (sheets: WorkbookSheet[]) =>
  `${head}<workbook xmlns="${main}" xmlns:r="${documents}"><sheets>${sheets
    .map(({ name }, at) => `<sheet name="${escapeHtml(name)}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`)
    .join('')}</sheets></workbook>`

/**
 * Writes the styles. Each format has its own font, fill, border and number format, with the same index. Excel needs the first two
 * fills for itself.
 */
function styles(looks: CellStyle[]) {
  const list = (name: string, all: string[]) => `<${name} count="${all.length}">${all.join('')}</${name}>`
  const side = (name: string, isDrawn: boolean) =>
    isDrawn ? `<${name} style="thin"><color auto="1"/></${name}>` : `<${name}/>`
  return `${head}<styleSheet xmlns="${main}">${[
    list(
      'numFmts',
      looks.flatMap(({ format }, at) =>
        format ? `<numFmt numFmtId="${164 + at}" formatCode="${escapeHtml(format)}"/>` : [],
      ),
    ),
    list(
      'fonts',
      looks.map(
        ({ bold, struck, size = 11 }) =>
          `<font>${bold ? '<b/>' : ''}${struck ? '<strike/>' : ''}<sz val="${size}"/><name val="Calibri"/></font>`,
      ),
    ),
    list('fills', [
      ...['none', 'gray125'].map((type) => `<fill><patternFill patternType="${type}"/></fill>`),
      ...looks.map(({ fill }) =>
        fill
          ? `<fill><patternFill patternType="solid"><fgColor rgb="FF${fill}"/></patternFill></fill>`
          : '<fill><patternFill patternType="none"/></fill>',
      ),
    ]),
    list(
      'borders',
      looks.map(
        ({ line }) =>
          `<border><left/><right/>${side('top', line === 'top')}${side('bottom', line === 'bottom')}<diagonal/></border>`,
      ),
    ),
    '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
    list(
      'cellXfs',
      looks.map(({ format, align, atTop, wrap }, at) => {
        const alignment = `${align ? ` horizontal="${align}"` : ''}${atTop ? ' vertical="top"' : ''}${wrap ? ' wrapText="1"' : ''}`
        return `<xf numFmtId="${format ? 164 + at : 0}" fontId="${at}" fillId="${at + 2}" borderId="${at}" xfId="0" applyNumberFormat="1" applyFont="1" applyFill="1" applyBorder="1" applyAlignment="1">${alignment && `<alignment${alignment}/>`}</xf>`
      }),
    ),
  ].join('')}</styleSheet>`
}
