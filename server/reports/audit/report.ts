/*
 * Puts the requested sections of the shop audit into one bilingual document. The handler first
 * settles the period, the paper and the row limit, then has the sections built one by one in the
 * order of the request, and refuses when nothing is left that the user may see. A closing section
 * of notes tells the reader how the figures are counted and what they leave out. The row limit
 * goes both to the sections and to the notes, so the number in the text is the one by which the
 * lists were cut.
 */
import { AuditSectionName } from '../../../contract/reports/audit-report.ts'
import type { Transaction } from '../../core/database/database.ts'
import { filterVisible, notes, type Section, section } from '../../core/documents/content.ts'
import { formatDay } from '../../core/documents/format.ts'
import { type BilingualText, createPaper, type Paper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { type AuditPeriod, findFirstDay, readAuditPeriod } from '../figures/periods.ts'
import { auditSections } from './sections.ts'

export const auditReport = defineRoutes((on) => {
  on.get('/shop-audit/report', { who: shopStaff, toleratesChanges: true }, exportAudit)
})

/**
 * The most rows that a cut list shows in either mode: of 25 late jobs the summary prints 10 and
 * the detail all 25. A new mode needs its limit here. With undefined, slice would keep the whole
 * list, and the note about the limit would print that word.
 */
const rowLimits = { summary: 10, detail: 100 }

/** Exports the requested sections as one document. Sections that the user may not see are left out. */
async function exportAudit(tx: Transaction, asker: Asker, query: RequestTo<'GET /shop-audit/report'>) {
  // Beyond the two dates this holds as_of, the day of the balances, which is printed under the
  // title.
  const period = await readAuditPeriod(tx, asker, query)
  const paper = await createPaper(tx, asker, query)
  // Null for a shop without records, in which case the first note says that nothing has been
  // entered yet.
  const firstDay = await findFirstDay(tx, asker.shop)
  const maxRows = rowLimits[query.mode]
  const sections: Section[] = []
  // The set drops repeated names and keeps the place of the first: sales, tax, sales prints sales
  // and then tax. Without a list the names come in the order of the contract's options. The
  // sections wait for one another, as they share one transaction.
  for (const name of new Set(query.sections ?? AuditSectionName.options)) {
    // A builder may answer false, as the security section does for anybody but the owner.
    const auditSection = await auditSections[name](tx, asker, period, { paper, maxRows })
    // The section is filtered as a list of one, so spreading the result adds either that section
    // or nothing.
    if (auditSection) sections.push(...filterVisible(paper, [auditSection]))
  }
  // This has to come before the notes are added. They would make the content non-empty, and a user
  // who may see none of the sections would get a document of nothing but notes.
  if (!sections.length) throw new Refusal('forbidden')

  const { date_from, date_to } = period
  // The file name carries a section's name only if exactly one was requested, so a report of tax
  // alone begins with shop-audit-tax. It looks at the request and not at what was printed: two
  // requested sections of which one was left out give the general name.
  return exportReport(paper, {
    file: `shop-audit-${query.sections?.length === 1 ? `${query.sections[0]}-` : ''}${date_from}-to-${date_to}`,
    title: { en: 'Shop audit', ur: 'دکان کا آڈٹ' },
    period: { date_from, date_to },
    about: [describeBalanceDay(paper, period)],
    content: [
      ...sections,
      section({ en: 'About this report', ur: 'اس رپورٹ کے بارے میں' }, reportNotes(maxRows, firstDay)),
    ],
  })
}

/**
 * The Urdu line runs from right to left, so the date is isolated as left-to-right text and the
 * currency symbol takes its direction from its own letters. Without these marks their parts could
 * change places with the words around them. The line uses as_of and not the end of the period,
 * since balances have a day of their own.
 */
const describeBalanceDay = ({ settings: { currency } }: Paper, { as_of }: AuditPeriod): BilingualText => ({
  en: `Balances as on ${formatDay(as_of)} · Amounts in ${currency.symbol}`,
  ur: `بیلنس \u2066${formatDay(as_of)}\u2069 تک · رقمیں \u2068${currency.symbol}\u2069 میں`,
})

/** Notes that an accountant needs before he relies on the report. */
const reportNotes = (maxRows: number, firstDay: string | null) => [
  notes(
    [
      firstDay
        ? {
            en: `The shop's records begin on ${formatDay(firstDay)}.`,
            ur: `دکان کا ریکارڈ \u2066${formatDay(firstDay)}\u2069 سے شروع ہوتا ہے۔`,
          }
        : { en: 'Nothing has been entered in this shop yet.', ur: 'اس دکان میں ابھی کچھ درج نہیں ہوا۔' },
      {
        en: 'Sales, purchases and staff count bills as they were written, tax included. The books (net sales and what follows from them) leave tax out, and count a return on the day it came back.',
        ur: 'فروخت، خریداری اور عملے میں بل ویسے گنے گئے ہیں جیسے بنے تھے، ٹیکس سمیت۔ حساب (خالص فروخت اور اس سے آگے) میں ٹیکس شامل نہیں، اور واپسی اسی دن گنی گئی ہے جس دن مال واپس آیا۔',
      },
      {
        en: 'A deleted bill is left out of sales and purchases. The money that it gave back moves on the day it was deleted.',
        ur: 'ڈیلیٹ ہوا بل فروخت اور خریداری میں شامل نہیں۔ اس کی رقم اسی دن واپس گنی گئی ہے جس دن وہ ڈیلیٹ ہوا۔',
      },
      {
        en: 'What is marked "now" or "today" is as on the day of printing. So is the stock section, unless a day was chosen for the balances; the stock at the end of the period is in the summary.',
        ur: 'جہاں "ابھی" یا "آج" لکھا ہے وہ پرنٹ کے دن کا حال ہے۔ اسٹاک کا حصہ بھی اسی دن کا ہے، اگر بیلنس کا دن نہ چنا گیا ہو؛ عرصے کے آخر کا اسٹاک خلاصے میں ہے۔',
      },
      {
        en: `A list of bills, people or goods shows at most ${maxRows} rows, and its title says when there are more. The total under it is that of the rows shown.`,
        ur: `بلوں، لوگوں اور مال کی ہر فہرست میں زیادہ سے زیادہ ${maxRows} سطریں ہیں؛ اور بھی ہوں تو عنوان میں لکھا ہے۔ نیچے کا کل انہی سطروں کا ہے۔`,
      },
    ],
    { title: { en: 'How it is counted', ur: 'حساب کیسے لگایا گیا' } },
  ),
  notes(
    [
      {
        en: 'Furniture, fittings and their wear; rent, wages and bills that are due but not yet paid; income tax.',
        ur: 'فرنیچر، فٹنگ اور ان کی گھسائی؛ کرایہ، تنخواہیں اور بل جو واجب ہیں مگر ابھی دیے نہیں گئے؛ انکم ٹیکس۔',
      },
      {
        en: 'Fees on money from abroad, and the difference found when the drawer is counted: both are noted, neither is booked.',
        ur: 'باہر سے آئی رقم کی فیس، اور گلہ گننے پر نکلا فرق: دونوں لکھے جاتے ہیں، حساب میں نہیں ڈالے جاتے۔',
      },
      {
        en: 'Entries that still wait on a phone without internet, and the records of other branches.',
        ur: 'وہ اندراج جو انٹرنیٹ کے بغیر ابھی کسی فون میں رکے ہیں، اور دوسری برانچوں کا ریکارڈ۔',
      },
    ],
    { title: { en: 'What is not recorded', ur: 'جو اس میں درج نہیں' } },
  ),
]
