import type { Day } from '../days.ts'

/*
 * Test data: amounts, days and phone numbers as people write them, with the expected result. `undefined`: ambiguous, so it must
 * be refused.
 */

// biome-ignore format: a table
export const amountSpellings: [text: string, rupees: number | undefined][] = [
  ['25000', 25_000],
  ['25,000', 25_000],
  ['25 000', 25_000],
  ['1,50,000', 150_000],
  ['149,50', 149.5],
  ['149.50', 149.5],
  ['Rs. 25000', 25_000],
  ['Rs.25,000/-', 25_000],
  ['25000 PKR', 25_000],
  ['25000rs', 25_000],
  ['25k', 25_000],
  ['25 K', 25_000],
  ['45 hazaar', 45_000],
  ['1.5 lac', 150_000],
  ['1.5L', 150_000],
  ['2.5 Crore', 25_000_000],
  ['1 lakh 50 hazar', 150_000],
  ['1 lakh 5,000', 105_000],
  ['۲۵۰۰۰', 25_000],
  ['۱،۵۰،۰۰۰ روپے', 150_000],
  ['45 ہزار', 45_000],
  ['ڈیڑھ لاکھ', undefined],
  ['1 لاکھ 50 ہزار', 150_000],
  ['2 کروڑ', 20_000_000],
  ['25.000', undefined],
  ['25,5', undefined],
  ['25,50,0', undefined],
  ['1 lakh 50', undefined],
  ['do lakh 50 hazar', undefined],
  ['sarhe 5 hazar', undefined],
  ['sawa 2 lakh', undefined],
  ['40000 x 3', undefined],
  ['45 hzr', undefined],
  ['25OOO', undefined],
]

/** Whole numbers: pieces, months, percent. */
// biome-ignore format: a table
export const countSpellings: [text: string, count: number | undefined][] = [
  ['12', 12],
  ['1,200', 1_200],
  ['۱۲', 12],
  ['1.5', undefined],
  ['87.5', undefined],
  ['2-3', undefined],
]

/** How a user may type a date, and the day that it means. `undefined`: not a date. */
// biome-ignore format: a table
export const daySpellings: [text: string, day: Day | undefined][] = [
  ['2027-02-15', '2027-02-15'],
  ['15/2/2027', '2027-02-15'],
  ['15.02.27', '2027-02-15'],
  ['15-Feb-2027', '2027-02-15'],
  ['February 15, 2027', '2027-02-15'],
  ['15 Feburary 2027', '2027-02-15'],
  ['Monday 15 February 2027', '2027-02-15'],
  ['15 فروری 2027', '2027-02-15'],
  ['۱۵/۲/۲۰۲۷', '2027-02-15'],
  ['12/31/2026', undefined],
  ['30 Feb 2027', undefined],
  ['15th Feb 2027', '2027-02-15'],
  ['Feb 2027', undefined],
  ['agle hafte', undefined],
]

/** Phone numbers with their stored form. */
// biome-ignore format: a table
export const phoneSpellings: [text: string, stored: string][] = [
  ['0321 7654777', '03217654777'],
  ['0321-765-4777', '03217654777'],
  ['321 7654777', '03217654777'],
  ['+92 321 7654777', '03217654777'],
  ['+92 (0)321 7654777', '03217654777'],
  ['0092 321 7654777', '03217654777'],
  ['0092 (0)321-7654777', '03217654777'],
  ['923217654777', '03217654777'],
  ['۰۳۲۱ ۷۶۵۴۷۷۷', '03217654777'],
  ['042-35761234', '04235761234'],
  ['+92 42 35761234', '04235761234'],
  ['+34 612 345 678', '+34612345678'],
  ['0034 612 345 678', '+34612345678'],
]
