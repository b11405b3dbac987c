/*
 * Builds two printed sections about employees: what they sold and entered, and the records that
 * deserve the owner's attention. Both get their data from a reader, which also decides who is
 * flagged, and only arrange it here in figures, tables and notes. They share the column of names
 * and the function that writes counts by kind as one line of text. The wording of kinds and
 * actions is kept in tables at the end, and a long event becomes one line of parts, where empty
 * ones are left out.
 */
import { translateSecurityLabel } from '../../../../contract/money/account-names.ts'
import type {
  AuditSecurity,
  AuditStaffRow,
  SecurityCounts,
  SecurityEvent,
  SecurityKind,
} from '../../../../contract/reports/audit-staff.ts'
import { translateUnitNote } from '../../../../contract/words/stored-texts.ts'
import { column, figure, figures, notes, section, table } from '../../../core/documents/content.ts'
import { formatNumber } from '../../../core/documents/format.ts'
import type { BilingualText, Paper } from '../../../core/documents/paper.ts'
import { idCheckSkippedWords } from '../../../stock/unit-words.ts'
import { type AuditSection, listTitle, withTotal } from '../section.ts'
import { readSecurityEvents } from './security.ts'
import { readAuditStaff } from './staff.ts'

/**
 * Relies on user_name alone, so the rows of the staff reader and the people of the security reader
 * can both use it.
 */
const employeeColumn = column('text', 'Employee', 'ملازم', (row: { user_name: string }) => row.user_name)

/**
 * Doesn't take maxRows, because these tables show every person who belongs in them and have no cut
 * title.
 */
export const staffSection: AuditSection = async (tx, asker, period, { paper }) => {
  const { totals, rows } = await readAuditStaff(tx, asker, period)
  // Keeps people with at least one flag; without security data or with an empty list the length is
  // undefined or 0 and the row drops out. The notes below read row.security without a check and
  // depend on this filter.
  const flaggedUsers = rows.filter((row) => row.security?.flags.length)
  type Row = AuditStaffRow
  // A person stands in the first table if he has sales and in the second if he has purchases,
  // payments or expenses, so he can appear in both or in neither. In the second table one of the
  // three is enough, and the optional access leaves the cells of the others empty.
  return section({ en: 'Employee activity', ur: 'عملے کا کام' }, [
    figures([
      figure('rupees', 'Sales by the team', 'عملے کی فروخت', totals.sales_billed, { strong: true }),
      figure('rupees', 'Discounts given', 'دی گئی رعایت', totals.discount),
      figure('count', 'People', 'لوگ', totals.people),
    ]),
    table(
      rows.filter((row) => row.sales),
      [
        employeeColumn,
        column('count', 'Bills', 'بل', (row: Row) => row.sales?.bills, withTotal),
        column('rupees', 'Sold', 'سیل', (row: Row) => row.sales?.billed, withTotal),
        column('rupees', 'Discounts', 'رعایت', (row: Row) => row.sales?.discount, withTotal),
        column('rupees', 'On credit', 'ادھار پر', (row: Row) => row.sales?.on_credit, withTotal),
        column('rupees', 'Profit', 'منافع', (row: Row) => row.sales?.profit, { ...withTotal, secret: true }),
        column('count', 'Returns', 'واپسیاں', (row: Row) => row.sales?.returns, withTotal),
      ],
      { title: { en: 'What each person sold', ur: 'کس نے کتنا بیچا' } },
    ),
    table(
      rows.filter((row) => row.purchases || row.payments || row.expenses),
      [
        employeeColumn,
        column('count', 'Purchases', 'خریداری', (row: Row) => row.purchases?.bills, {
          ...withTotal,
          secret: true,
        }),
        column('rupees', 'Bought', 'خریدا', (row: Row) => row.purchases?.total, {
          ...withTotal,
          secret: true,
        }),
        column('count', 'Payments in', 'وصولیاں', (row: Row) => row.payments?.in_count, withTotal),
        column('count', 'Payments out', 'ادائیگیاں', (row: Row) => row.payments?.out_count, withTotal),
        column('count', 'Expenses', 'خرچے', (row: Row) => row.expenses?.count, withTotal),
        column('rupees', 'Spent', 'خرچ کیا', (row: Row) => row.expenses?.amount, withTotal),
      ],
      { title: { en: 'What else each person entered', ur: 'کس نے اور کیا درج کیا' } },
    ),
    notes(
      flaggedUsers.map(
        (row) => `${row.user_name}: ${describeCounts(paper, row.security!, row.security!.flags)}`,
      ),
      { title: { en: 'Flagged', ur: 'نشان زد' } },
    ),
  ])
}

/**
 * The only section here that depends on the role. For others it is left out of the report, and if
 * they asked for nothing else, the export ends in a refusal.
 */
export const securitySection: AuditSection = async (tx, asker, period, { paper, maxRows }) => {
  // Comes before the reader, so that for other roles the records aren't even queried.
  if (asker.user.role !== 'owner') return false
  // The reader gets the limit and returns the rows to be printed, while total counts beyond it.
  // That lets the title say 100 of 240 when only 100 rows arrive.
  const { total, kinds, counts, by_user, flag_at, rows } = await readSecurityEvents(tx, asker.shop, period, {
    maxRows,
  })
  type Person = AuditSecurity['by_user'][number]
  // The first table lists only kinds that have records, beside the number at which a person is
  // flagged. It is passed on even when there are none, whereas the tables of people and of events
  // are replaced by false.
  return section({ en: 'Security & fraud', ur: 'سیکیورٹی اور فراڈ' }, [
    table(
      kinds.filter((kind) => counts[kind]),
      [
        column('text', 'Kind', 'قسم', (kind: SecurityKind) => kindWords[kind]),
        column('count', 'Records', 'ریکارڈ', (kind: SecurityKind) => counts[kind], withTotal),
        column('count', 'A person is flagged at', 'فی فرد نشان کی حد', (kind: SecurityKind) => flag_at[kind]),
      ],
      { title: { en: 'By kind', ur: 'قسم کے حساب سے' } },
    ),
    total > 0 &&
      table(
        by_user,
        [
          employeeColumn,
          column('text', 'Records', 'ریکارڈ', (person: Person) => describeCounts(paper, person, kinds)),
          column('text', 'Flagged', 'نشان زد', (person: Person) =>
            describeCounts(paper, person, person.flags),
          ),
        ],
        { title: { en: 'By employee', ur: 'ملازم کے حساب سے' } },
      ),
    total > 0 &&
      table(
        rows,
        [
          column('moment', 'When', 'کب', (row: SecurityEvent) => row.at),
          column('text', 'Kind', 'قسم', (row: SecurityEvent) => kindWords[row.kind]),
          column('text', 'Who', 'کس نے', (row: SecurityEvent) => row.user_name),
          column('text', 'What', 'کیا', (row: SecurityEvent) => describeEvent(paper, row)),
          column('rupees', 'Amount', 'رقم', (row: SecurityEvent) => row.amount),
        ],
        { title: listTitle('Newest records', 'تازہ ریکارڈ', maxRows, total) },
      ),
  ])
}

/**
 * The order of the text is that of shownKinds. A kind without records becomes an empty array,
 * which flatMap removes, so no stray separator is left. With 3 discounts, no voids and 1 deletion
 * the English text is "Discount 3 · Deleted 1". With nothing to show it is an empty string.
 */
const describeCounts = (paper: Paper, { kinds }: SecurityCounts, shownKinds: SecurityKind[]) =>
  shownKinds
    .flatMap((kind) => (kinds[kind] ? `${paper.localize(kindWords[kind])} ${kinds[kind]}` : []))
    .join(' · ')

/**
 * Writes one event as a line: what was done, to what, its number, the change, the reason and who
 * approved it. The localize function is taken off the paper and called by itself, so it must work
 * without its object.
 */
function describeEvent({ localize }: Paper, row: SecurityEvent) {
  // Either side can be a number, a text or null. Null becomes a dash, which keeps the arrow
  // readable when one side is missing: from nothing to 500 reads "— → 500".
  const [before, after] = [row.before, row.after].map((value) =>
    typeof value === 'number' ? formatNumber(value) : value === null ? '—' : isolateDirection(value),
  )
  // Looks for the action alone first and then for the action with its entity. So new_password is
  // found at once, while delete on a shop is found as "delete shop". A delete on something else
  // finds no words and adds nothing, as the column of kinds says it already.
  const actionText =
    row.log_entry &&
    (actionWords[row.log_entry.action] ?? actionWords[`${row.log_entry.action} ${row.log_entry.entity}`])
  // The reference is left out where it only repeats the label. The change is shown if at least one
  // side isn't null, and the test is against null because 0 is a real figure: a stock that went
  // from 0 to 5 must show. In Urdu the pair is isolated as right-to-left text, so the old value
  // stays first in reading order. The filter then removes each part that came out false, null or
  // empty.
  return [
    actionText && localize(actionText),
    localize(translateSecurityLabel(row)),
    row.ref !== row.label && row.ref,
    (row.before ?? row.after) !== null &&
      localize({ en: `${before} → ${after}`, ur: `\u2067${before} سے ${after}\u2069` }),
    row.reason && localize(translateUnitNote(row.reason)),
    row.approved_by && localize({ en: `approved by ${row.approved_by}`, ur: `منظوری: ${row.approved_by}` }),
  ]
    .filter(Boolean)
    .join(' · ')
}

/** Isolates the writing direction of a name. Otherwise the names in "Ali → علی" could change places. */
const isolateDirection = (name: string) => `\u2068${name}\u2069`

const kindWords: Record<SecurityKind, BilingualText> = {
  asking_changed: { en: 'Asking changed', ur: 'مانگی قیمت بدلی' },
  below_asking: { en: 'Sold under asking', ur: 'مانگی قیمت سے کم پر بکا' },
  below_cost: { en: 'Sold under cost', ur: 'قیمتِ خرید سے کم پر بکا' },
  discount: { en: 'Discount', ur: 'رعایت' },
  void: { en: 'Voided', ur: 'منسوخ' },
  reversal: { en: 'Reversed', ur: 'ریورس' },
  dated_back: { en: 'Dated back', ur: 'پچھلی تاریخ پر' },
  stock_adjust: { en: 'Stock adjusted', ur: 'اسٹاک درست کیا' },
  opening_balance: { en: 'Opening balance', ur: 'ابتدائی بیلنس' },
  bypass: idCheckSkippedWords,
  pin_wrong: { en: 'Wrong PIN', ur: 'غلط پن' },
  delete: { en: 'Deleted', ur: 'ڈیلیٹ' },
  security: { en: 'Admin action', ur: 'ایڈمن کا کام' },
  transfer: { en: 'Money moved', ur: 'رقم ٹرانسفر' },
  drawer: { en: 'Drawer short or over', ur: 'گلہ کم یا زیادہ' },
}

/** Describes what was done, because the label "Admin action" alone doesn't say it. */
const actionWords: Record<string, BilingualText> = {
  new_number: { en: 'Login number changed at the server', ur: 'سرور پر لاگ اِن نمبر بدلا گیا' },
  new_password: { en: 'New password', ur: 'نیا پاس ورڈ' },
  provider_password: { en: 'Password set by the provider', ur: 'سافٹ ویئر والے نے پاس ورڈ لگایا' },
  provider_pin: { en: 'PIN set by the provider', ur: 'سافٹ ویئر والے نے پن لگایا' },
  provider_visit: { en: 'The provider opened the shop', ur: 'سافٹ ویئر والے نے دکان کھولی' },
  import: { en: 'Sheet imported', ur: 'شیٹ امپورٹ کی' },
  'create shop': { en: 'New shop or branch', ur: 'نئی دکان یا برانچ' },
  'delete shop': { en: 'Shop deleted', ur: 'دکان ڈیلیٹ ہوئی' },
  'restore shop': { en: 'Shop restored', ur: 'دکان بحال ہوئی' },
}
