/*
 * Checks finished exports and printed stickers, along with the spelling of amounts in words. Most
 * tests build a small report from the shared phones and columns, pass it to `exportReport` with a
 * paper made by `aPaper`, and read the answer back through `contentOf`. The paper decides the
 * format and whether secrets may be shown, so the same report can be read as an owner and as a
 * salesman.
 */
import readWorkbook from 'read-excel-file/node'
import { expect, test } from 'vitest'
import { StickerQuery } from '../../../contract/documents.ts'
import { aPaper, contentOf } from '../../testing/paper.ts'
import { amountInWords } from './amount-in-words.ts'
import { column, figure, figures, notes, section, table } from './content.ts'
import { billLineTable, labelledValues } from './page-elements.ts'
import { exportReport, type Report } from './reports.ts'
import { printStickers } from './stickers.ts'

/**
 * Gives a bilingual text, not a plain string. That matters for the secrecy tests, because
 * `canShow` checks names only if they are objects.
 */
const words = (en: string) => ({ en, ur: en })
/**
 * Amounts are in paisa, so 100_050 appears as 1000.5. The rows hold the edge cases: text that
 * looks like a formula, a comma, a leading zero, a negative price and a missing IMEI. The two
 * Apple phones are apart, so that grouping has to bring them together.
 */
const phones = [
  { brand: 'Apple', model: '=HYPERLINK("x")', imei: '012345678901237', price: 100_050, cost: 77_700 },
  { brand: 'Vivo', model: 'Y17, blue', imei: '356938035643809', price: -2000, cost: 77_700 },
  { brand: 'Apple', model: 'SE', imei: null, price: 50_000, cost: 77_700 },
]
type Phone = (typeof phones)[number]
const model = column('text', 'Model', 'ماڈل', (phone: Phone) => phone.model)
const price = column('money', 'Price', 'قیمت', (phone: Phone) => phone.price, { total: 'sum' })
/**
 * Has no `secret` mark here. Tests add one by spreading the column, or leave it out to cause the
 * error.
 */
const cost = column('money', 'Cost', 'لاگت', (phone: Phone) => phone.cost, { total: 'sum' })
/**
 * `more` is spread last, so a test can also replace the title.
 */
const report = (content: Report['content'], more: Partial<Report> = {}): Report => ({
  title: words('Stock'),
  content,
  ...more,
})
const readSheets = async (content: string | Buffer) => readWorkbook(content as Buffer)

test('a CSV list has groups, subtotals and a total, and typed text can’t become a formula', async () => {
  const list = table(phones, [model, price], { groupBy: (phone) => phone.brand })
  const csv = await contentOf(exportReport(aPaper({ format: 'csv' }), report([list])))
  // The formula gets an apostrophe in front, but the negative number -20 stays a number. Apple
  // adds up to 1000.5 + 500 = 1500.5, and with Vivo's -20 the total is 1480.5. The empty last item
  // comes from the line break at the end.
  expect(String(csv).split('\r\n')).toEqual([
    '\uFEFFModel,Price (Rs.)',
    'Apple,',
    `"'=HYPERLINK(""x"")",1000.5`,
    'SE,500',
    'Total: Apple,1500.5',
    'Vivo,',
    '"Y17, blue",-20',
    'Total: Vivo,-20',
    'Total,1480.5',
    '',
  ])
})

test('a workbook has one sheet per table, with a name valid in Excel, and real numbers and dates', async () => {
  const title = words('Phones: in/out of the shop and of its branches')
  const list = table(
    phones.slice(0, 1),
    [
      model,
      column('code', 'IMEI', 'IMEI', (phone) => phone.imei),
      column('day', 'Bought', 'خریدا', () => '2026-01-31'),
      column('moment', 'Sold', 'بکا', () => '2026-01-31T20:30:00.000Z'),
      column('percent', 'Battery', 'بیٹری', () => 87.5),
      price,
    ],
    { title },
  )
  // The same table appears twice under one title, to force a clash of sheet names.
  const content = [figures([figure('count', 'Phones', 'فون', 3)]), list, section(title, [list])]
  const sheets = await readSheets(await contentOf(exportReport(aPaper({ format: 'xlsx' }), report(content))))

  // Excel allows 31 characters in a sheet name, and neither colon nor slash. The first name is cut
  // to exactly 31, the second is cut shorter to make room for its number.
  expect(sheets.map(({ sheet }) => sheet)).toEqual([
    'Summary',
    'Phones in out of the shop and o',
    'Phones in out of the shop a 2',
  ])
  expect(sheets[0]?.data).toContainEqual(['Phones', 3])
  // The second value is 01:30 in Lahore. Excel stores local time without a time zone.
  const [day, moment] = [new Date('2026-01-31'), new Date('2026-02-01T01:30:00Z')]
  // The last row is the total, so the phone is in the one before it.
  expect(sheets[1]?.data.at(-2)).toEqual(['=HYPERLINK("x")', '012345678901237', day, moment, 0.875, 1000.5])
})

const secret = true
test.each(['pdf', 'csv', 'xlsx'] as const)(
  'a salesman’s %s report contains no secret figures',
  async (format) => {
    // Hides a secret in each kind of part. The cost column under "Margins" has no mark of its own,
    // because that of its section covers it.
    const all = report(
      [
        figures([figure('money', 'Profit', 'منافع', 77_700, { secret })]),
        table(phones, [model, price, { ...cost, secret }], { groupBy: (phone) => phone.brand }),
        table(phones, [model, cost], { secret }),
        section(words('Margins'), [table(phones, [cost])], { secret }),
        section(words('Remarks'), [notes(['777 earned'], { secret })]),
      ],
      { result: { ...words('777 earned'), secret } },
    )
    // Cuts off everything before the page's body, so that styles and the script's hash can't match
    // by chance.
    const read = async (showsSecrets: boolean) => {
      const content = await contentOf(exportReport(aPaper({ format, showsSecrets }), all))
      return format === 'xlsx'
        ? JSON.stringify(await readSheets(content))
        : String(content).replace(/^.*<body/s, '')
    }
    expect(await read(true)).toMatch(/777.*Cost/s)
    expect(await read(false)).toContain('Y17')
    // Sums would give the cost away too: 2 × 777 = 1554 for Apple and 3 × 777 = 2331 for all
    // phones.
    expect(await read(false)).not.toMatch(/777|1,?554|2,?331|Cost|Profit|Margins/)
  },
)

test('a report marked as secret is refused to a user who may not see secrets', () => {
  // The refusal comes from the call itself, before any content is rendered.
  expect(() => exportReport(aPaper({ showsSecrets: false }), report([], { secret }))).toThrow('Your role')
})

const ownersPaper = aPaper()
// Each case is a function, so that the error occurs inside `expect`. `canShow` checks the name
// before it looks at the reader's rights, so the error appears for owners too.
test.each([
  ['a column', () => exportReport(ownersPaper, report([section(words('All'), [table(phones, [cost])])]))],
  ['a figure', () => exportReport(ownersPaper, report([figures([figure('money', 'Net profit', '', 1)])]))],
  ['a title', () => exportReport(ownersPaper, report([], { title: words('Profit and loss') }))],
  ['a labelled value on a page', () => labelledValues(ownersPaper, [figure('percent', 'Margin', '', 1)])],
  ['a column in the lines of a bill', () => billLineTable(ownersPaper, table(phones, [cost]))],
])('%s that sounds like cost or profit but doesn’t say who may see it causes an error', (_, make) => {
  expect(make).toThrow('must say who may see it')
})

const id = '0f8fad5b-d9cb-469f-a165-70867728950e'
// Fields come out in the order of their definition, not in the order asked for. Unknown and
// forbidden ones are left out without an error.
test.each([
  { rule: 'only chosen and mandatory fields', asked: { fields: 'name,nonsense' }, said: ['Name', 'Locked'] },
  { rule: 'a secret field to the owner', asked: { fields: 'code,shop' }, said: ['Shop', 'Code', 'Locked'] },
  {
    rule: 'no secret field to a salesman',
    asked: { fields: 'code,shop' },
    said: ['Shop', 'Locked'],
    isSalesman: true,
  },
  { rule: 'only essential fields at 21 mm height', asked: { w: '40', h: '21' }, said: ['Name', 'Locked'] },
  {
    rule: 'all fields at 22 mm height',
    asked: { w: '40', h: '22' },
    said: ['Shop', 'Name', 'Code', 'Locked'],
  },
])('a sticker shows $rule', async ({ asked, said, isSalesman }) => {
  const query = StickerQuery.parse({ ids: id, ...asked })
  const stickers = printStickers(aPaper({ showsSecrets: !isSalesman }), query, [{ id }], {
    shop: { style: 'line', text: () => 'Shop' },
    name: { style: 'title', text: () => 'Name', isOnSmallStickers: true },
    code: { style: 'small', text: () => 'Code', secret },
    lock: { style: 'small', text: () => 'Locked', isMandatory: true },
  })
  expect(String(await contentOf(stickers)).match(/(?<=<bdi>)\w+/g)).toEqual(said)
})

// Amounts are in paisa and grouped by lakh and crore: 1_994_906_700 paisa are 19,949,067 rupees,
// that is 1 crore, 99 lakh, 49 thousand and 67.
test.each([
  [0, 'Zero rupees only', 'صفر روپے صرف'],
  [50, 'Fifty paisa only', 'پچاس پیسے صرف'],
  [100, 'One rupee only', 'ایک روپیہ صرف'],
  [10_000_019, 'One lakh rupees and nineteen paisa only', 'ایک لاکھ روپے اور انیس پیسے صرف'],
  [
    1_994_906_700,
    'One crore ninety-nine lakh forty-nine thousand sixty-seven rupees only',
    'ایک کروڑ ننانوے لاکھ انچاس ہزار سڑسٹھ روپے صرف',
  ],
  [125_000_000_000, 'One hundred twenty-five crore rupees only', 'ایک سو پچیس کروڑ روپے صرف'],
])('%i paisa are written out in words, in English and Urdu', (paisa, en, ur) => {
  expect([amountInWords(paisa, 'en'), amountInWords(paisa, 'ur')]).toEqual([en, ur])
})
