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
export type SheetCell = { value: string | number | null; style?: CellStyle | undefined } | null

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

/** Workbooks count the days from 30 December 1899. This is the number of 1 January 1970. */
const workbookDayOf1970 = 25_569

/** Converts a day or time to the number that workbooks use. Pass the shop's local time, because workbooks have no time zones. */
export const toWorkbookDate = (iso: string) =>
  Date.parse(`${iso.replace(' ', 'T')}Z`) / 86_400_000 + workbookDayOf1970

/** Returns the name of a column: `A`, `Z`, `AA`. */
export const columnLetters = (index: number): string =>
  (index < 26 ? '' : columnLetters(Math.floor(index / 26) - 1)) + String.fromCharCode(65 + (index % 26))

/** Writes the workbook in pieces, with pauses for other requests. It can have half a million cells. */
export async function writeWorkbook(sheets: WorkbookSheet[], isUrdu: boolean): Promise<Buffer> {
  const cellStyles: CellStyle[] = [{}]
  function* entries(): Generator<ZipEntry> {
    yield { path: '[Content_Types].xml', content: [renderContentTypes(sheets)] }
    yield { path: '_rels/.rels', content: [renderRelations(['officeDocument', 'xl/workbook.xml'])] }
    yield { path: 'xl/workbook.xml', content: [renderSheetList(sheets)] }
    const parts = sheets.map((_, index): Relation => ['worksheet', `worksheets/sheet${index + 1}.xml`])
    yield {
      path: 'xl/_rels/workbook.xml.rels',
      content: [renderRelations(...parts, ['styles', 'styles.xml'])],
    }
    for (const [index, sheet] of sheets.entries())
      yield { path: `xl/worksheets/sheet${index + 1}.xml`, content: writeSheet(sheet, isUrdu, cellStyles) }
    // Write the styles last, because only then all formats are known.
    yield { path: 'xl/styles.xml', content: [renderStyles(cellStyles)] }
  }
  return buffer(zip(entries()))
}

/** Writes the XML of one sheet in pieces. Adds the formats of its cells to `cellStyles`. */
async function* writeSheet(
  { rows, widths, frozenRows, dropDowns = [] }: WorkbookSheet,
  isUrdu: boolean,
  cellStyles: CellStyle[],
) {
  const styleIndexes = new Map(cellStyles.map((style, index) => [style, index]))
  const findOrAddStyle = (style: CellStyle) => {
    if (!styleIndexes.has(style)) styleIndexes.set(style, cellStyles.push(style) - 1)
    return styleIndexes.get(style)
  }
  const pane = frozenRows
    ? `<pane ySplit="${frozenRows}" topLeftCell="A${frozenRows + 1}" activePane="bottomLeft" state="frozen"/>`
    : ''
  const columns = widths.map(
    (width, index) => `<col min="${index + 1}" max="${index + 1}" width="${width}" customWidth="1"/>`,
  )
  let text = `${xmlDeclaration}<worksheet xmlns="${spreadsheetNamespace}"><sheetViews><sheetView${isUrdu ? ' rightToLeft="1"' : ''} workbookViewId="0">${pane}</sheetView></sheetViews>${columns.length ? `<cols>${columns.join('')}</cols>` : ''}<sheetData>`
  let rowNumber = 0
  for await (const cells of inTimeSlices(rows)) {
    rowNumber++
    text += `<row r="${rowNumber}">`
    for (const [index, cell] of cells.entries()) {
      if (!cell) continue
      const { value, style } = cell
      const attributes = `r="${columnLetters(index)}${rowNumber}"${style ? ` s="${findOrAddStyle(style)}"` : ''}`
      if (value === null || value === '') text += `<c ${attributes}/>`
      else if (typeof value === 'number') text += `<c ${attributes}><v>${value}</v></c>`
      // Cut the text off: a cell can't contain more characters.
      else
        text += `<c ${attributes} t="inlineStr"><is><t xml:space="preserve">${escapeHtml(value.slice(0, 32_000))}</t></is></c>`
    }
    text += '</row>'
    if (text.length < 100_000) continue
    yield text
    text = ''
  }
  text += '</sheetData>'
  const validations = dropDowns.map(
    ({ cells, source }) =>
      `<dataValidation type="list" allowBlank="1" sqref="${cells}"><formula1>${escapeHtml(source)}</formula1></dataValidation>`,
  )
  if (validations.length)
    text += `<dataValidations count="${validations.length}">${validations.join('')}</dataValidations>`
  yield `${text}</worksheet>`
}

const xmlDeclaration = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const schemasUrl = 'http://schemas.openxmlformats.org'
const spreadsheetNamespace = `${schemasUrl}/spreadsheetml/2006/main`
const relationshipsNamespace = `${schemasUrl}/officeDocument/2006/relationships`

type Relation = [type: string, target: string]
const renderRelations = (...relations: Relation[]) =>
  `${xmlDeclaration}<Relationships xmlns="${schemasUrl}/package/2006/relationships">${relations
    .map(
      ([type, target], index) =>
        `<Relationship Id="rId${index + 1}" Type="${relationshipsNamespace}/${type}" Target="${target}"/>`,
    )
    .join('')}</Relationships>`

function renderContentTypes(sheets: WorkbookSheet[]) {
  const contentTypePrefix = 'application/vnd.openxmlformats-officedocument.spreadsheetml'
  const parts = [
    ['workbook.xml', 'sheet.main'],
    ['styles.xml', 'styles'],
    ...sheets.map((_, index) => [`worksheets/sheet${index + 1}.xml`, 'worksheet']),
  ]
  return `${xmlDeclaration}<Types xmlns="${schemasUrl}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${parts
    .map(
      ([path, type]) => `<Override PartName="/xl/${path}" ContentType="${contentTypePrefix}.${type}+xml"/>`,
    )
    .join('')}</Types>`
}

const renderSheetList = (sheets: WorkbookSheet[]) =>
  `${xmlDeclaration}<workbook xmlns="${spreadsheetNamespace}" xmlns:r="${relationshipsNamespace}"><sheets>${sheets
    .map(
      ({ name }, index) =>
        `<sheet name="${escapeHtml(name)}" sheetId="${index + 1}" r:id="rId${index + 1}"/>`,
    )
    .join('')}</sheets></workbook>`

/** Lower numbers are Excel's built-in number formats. */
const firstOwnFormatId = 164

/**
 * Writes the styles. Each format has its own font, fill, border and number format, with the same index. Excel needs the first two
 * fills for itself.
 */
function renderStyles(cellStyles: CellStyle[]) {
  const renderList = (name: string, elements: string[]) =>
    `<${name} count="${elements.length}">${elements.join('')}</${name}>`
  const renderBorder = (name: string, isDrawn: boolean) =>
    isDrawn ? `<${name} style="thin"><color auto="1"/></${name}>` : `<${name}/>`
  return `${xmlDeclaration}<styleSheet xmlns="${spreadsheetNamespace}">${[
    renderList(
      'numFmts',
      cellStyles.flatMap(({ format }, index) =>
        format ? `<numFmt numFmtId="${firstOwnFormatId + index}" formatCode="${escapeHtml(format)}"/>` : [],
      ),
    ),
    renderList(
      'fonts',
      cellStyles.map(
        ({ bold, struck, size = 11 }) =>
          `<font>${bold ? '<b/>' : ''}${struck ? '<strike/>' : ''}<sz val="${size}"/><name val="Calibri"/></font>`,
      ),
    ),
    renderList('fills', [
      ...['none', 'gray125'].map((type) => `<fill><patternFill patternType="${type}"/></fill>`),
      ...cellStyles.map(({ fill }) =>
        fill
          ? `<fill><patternFill patternType="solid"><fgColor rgb="FF${fill}"/></patternFill></fill>`
          : '<fill><patternFill patternType="none"/></fill>',
      ),
    ]),
    renderList(
      'borders',
      cellStyles.map(
        ({ line }) =>
          `<border><left/><right/>${renderBorder('top', line === 'top')}${renderBorder('bottom', line === 'bottom')}<diagonal/></border>`,
      ),
    ),
    '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
    renderList(
      'cellXfs',
      cellStyles.map(({ format, align, atTop, wrap }, index) => {
        const alignment = `${align ? ` horizontal="${align}"` : ''}${atTop ? ' vertical="top"' : ''}${wrap ? ' wrapText="1"' : ''}`
        return `<xf numFmtId="${format ? firstOwnFormatId + index : 0}" fontId="${index}" fillId="${index + 2}" borderId="${index}" xfId="0" applyNumberFormat="1" applyFont="1" applyFill="1" applyBorder="1" applyAlignment="1">${alignment && `<alignment${alignment}/>`}</xf>`
      }),
    ),
  ].join('')}</styleSheet>`
}
