/*
 * Lays out the document counts of `readDocumentCounts` as a section of the audit paper: two
 * figures, then tables by kind, by status and by employee, and a list of voided documents. If the
 * paper doesn't show secrets, the amounts of kinds marked `secret` become null before they reach a
 * table, while the rows themselves stay. Only the list of voided documents is cut to `maxRows`.
 */
import type { AuditDocKind } from '../../../../contract/reports/audit-bills.ts'
import { column, figure, figures, section, table } from '../../../core/documents/content.ts'
import type { BilingualText } from '../../../core/documents/paper.ts'
import { saleStatusWords } from '../../../trade/paper/sales-export.ts'
import { type AuditSection, listTitle } from '../section.ts'
import { readDocumentCounts } from './bills.ts'

/**
 * The record type demands an entry for each document kind, so a new kind can't be added without
 * its words. `secret` hides the amounts of a kind, not its counts.
 */
const kindWords: Record<AuditDocKind, BilingualText & { secret?: true }> = {
  sale: { en: 'Sale bills', ur: 'سیل بل' },
  purchase: { en: 'Purchase bills', ur: 'خریداری کے بل', secret: true },
  payment_in: { en: 'Payments received', ur: 'وصول ادائیگیاں' },
  payment_out: { en: 'Payments given', ur: 'دی گئی ادائیگیاں', secret: true },
  sale_return: { en: 'Returns from customers', ur: 'گاہکوں سے واپسی' },
  purchase_return: { en: 'Returns to suppliers', ur: 'سپلائر کو واپسی', secret: true },
}

/**
 * `as const` keeps the type of `total` as the literal 'sum' instead of any string.
 */
const withTotal = { total: 'sum' } as const

export const invoicesSection: AuditSection = async (tx, { shop }, period, { paper, maxRows }) => {
  const { totals, by_kind, by_status, by_user, voided } = await readDocumentCounts(tx, shop, period)
  // Serves the table by kind and the list of voided documents, since both rows have a kind and an
  // amount. Without secrets, a purchase of 5000 gives null and a sale of 5000 stays 5000.
  const visibleAmount = ({ kind, amount }: { kind: AuditDocKind; amount: number | null }) =>
    kindWords[kind].secret && !paper.showsSecrets ? null : amount
  // Without voided documents, the last entry is `false` instead of a table. Its title gets the
  // full number of documents next to `maxRows`, because the rows themselves are already cut.
  return section({ en: 'Invoice statistics', ur: 'بلوں کی گنتی' }, [
    figures([
      figure('count', 'Documents in the period', 'اس عرصے کے دستاویزات', totals.documents),
      figure('count', 'Voided', 'منسوخ', totals.voided),
    ]),
    table(by_kind, [
      column('text', 'Kind', 'قسم', ({ kind }) => kindWords[kind]),
      column('count', 'Documents', 'تعداد', (row) => row.count, withTotal),
      column('count', 'Voided', 'منسوخ', (row) => row.voided, withTotal),
      column('rupees', 'Amount', 'رقم', visibleAmount),
    ]),
    table(
      by_status,
      [
        column('text', 'Status today', 'آج کی حالت', ({ status }) => saleStatusWords[status]),
        column('count', 'Bills', 'بل', (row) => row.count, withTotal),
        column('rupees', 'Amount', 'رقم', (row) => row.amount, withTotal),
        column('rupees', 'Due', 'باقی', (row) => row.due, withTotal),
      ],
      {
        title: { en: 'Sale bills by status', ur: 'سیل بل، اسٹیٹس کے حساب سے' },
        // Void bills keep their own row, but the total below filters them out: with 8 other bills
        // and 2 void ones, it counts 8.
        rowStyle: ({ status }) => status === 'void' && 'gone',
        totals: [
          {
            name: { en: 'Total, without deleted bills', ur: 'کل، ڈیلیٹ شدہ بلوں کے بغیر' },
            rows: by_status.filter(({ status }) => status !== 'void'),
          },
        ],
      },
    ),
    table(
      by_user,
      [
        column('text', 'Employee', 'ملازم', (user) => user.user_name),
        column('count', 'Sale bills', 'سیل بل', (user) => user.sales, withTotal),
        column('rupees', 'Billed', 'بل کی رقم', (user) => user.sales_amount, withTotal),
        column('count', 'Purchases', 'خریداری', (user) => user.purchases, { ...withTotal, secret: true }),
        column('count', 'Payments', 'ادائیگیاں', (user) => user.payments, withTotal),
        column('count', 'Voided', 'منسوخ', (user) => user.voids, withTotal),
      ],
      { title: { en: 'By employee', ur: 'ملازم کے حساب سے' } },
    ),
    voided.length > 0 &&
      table(
        voided.slice(0, maxRows),
        [
          column('code', 'No.', 'نمبر', (row) => row.no),
          column('text', 'Kind', 'قسم', ({ kind }) => kindWords[kind]),
          column('day', 'Date', 'تاریخ', (row) => row.date),
          column('text', 'Voided by', 'منسوخ کرنے والا', (row) => row.by),
          column('text', 'Reason', 'وجہ', (row) => row.reason),
          column('rupees', 'Amount', 'رقم', visibleAmount),
        ],
        { title: listTitle('Voided documents', 'منسوخ کاغذ', maxRows, voided.length), totals: [] },
      ),
  ])
}
