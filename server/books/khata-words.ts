import type { Day } from '../../contract/days.ts'
import type { EntryType, KhataMovement } from '../../contract/money/books.ts'
import type { Paisa } from '../../contract/money.ts'
import type { BilingualText } from '../core/documents/paper.ts'
import { correctionMemos, entryWords, translateMemo } from './entry-words.ts'

export interface KhataEntry {
  entry_id: string
  day: Day
  at: string
  type: EntryType
  document_id: string
  document_no: string | null
  memo: string | null
  debit_paisa: Paisa
  credit_paisa: Paisa
  balance_paisa: Paisa
  /** True if the user may not see the amounts. */
  is_secret: boolean
  reversed: boolean
  /** The entry that this row reverses. `reversal_kind` tells why. */
  reverses_id: string | null
  reversal_kind: 'void' | 'correction' | null
  movement: KhataMovement
  /** True if this row took a bill off the khata, because the bill was moved to another party. */
  is_moved_away: boolean
  /** True if the shop kept a part of the value of returned goods. */
  has_cut: boolean
}

/** The description of a khata row. Screens also show it in Roman Urdu, papers don't. */
export type KhataWords = BilingualText & { roman: string }
type Sides = Record<'debit' | 'credit', KhataWords>

/** `#` is replaced by the number of the document. */
const toKhataWords = (en: string, roman: string, ur: string): KhataWords => ({ en, roman, ur })

const paymentWords: Sides = {
  credit: toKhataWords('Payment #', 'Adaigi #', 'ادائیگی #'),
  debit: toKhataWords('Paid by the shop, #', 'Dukaan ne ada kiya, #', 'دکان نے ادا کیا، #'),
}
const lendingWords: Sides = {
  credit: toKhataWords('Len-den #, the shop took', 'Len-den #, dukaan ne liya', 'لین دین #، دکان نے لیا'),
  debit: toKhataWords('Len-den #, the shop gave', 'Len-den #, dukaan ne diya', 'لین دین #، دکان نے دیا'),
}
const wordsByMovement: Record<Exclude<KhataEntry['movement'], 'other'>, Sides> = {
  udhaar_given: {
    debit: toKhataWords('Bill #', 'Bill #', 'بل #'),
    credit: toKhataWords('Paid with #', '# ke sath ada', 'بل # کے ساتھ ادا'),
  },
  udhaar_taken: {
    credit: toKhataWords('Bought by the shop, #', 'Dukaan ne khareeda, #', 'دکان نے خریدا، #'),
    debit: toKhataWords(
      'Paid by the shop with #',
      'Dukaan ne # ke sath ada kiya',
      'دکان نے بل # کے ساتھ ادا کیا',
    ),
  },
  received: paymentWords,
  paid: paymentWords,
  lent: lendingWords,
  borrowed: lendingWords,
  sale_returns: {
    credit: toKhataWords('Return #', 'Wapsi #', 'واپسی #'),
    debit: toKhataWords('Money back with #', 'Wapsi # par raqam wapas', 'واپسی # پر رقم واپس'),
  },
  purchase_returns: {
    debit: toKhataWords('Returned by the shop, #', 'Dukaan ne wapas kiya, #', 'دکان نے واپس کیا، #'),
    credit: toKhataWords(
      'Money back to the shop with #',
      'Wapsi # par dukaan ko raqam wapas',
      'واپسی # پر دکان کو رقم واپس',
    ),
  },
  repairs: {
    debit: toKhataWords('Repair #', 'Repair #', 'مرمت #'),
    credit: toKhataWords('Paid for repair #', 'Repair # ki adaigi', 'مرمت # کی ادائیگی'),
  },
}
const labWords: Sides = {
  credit: toKhataWords('Work on repair #', 'Repair # ka kaam', 'مرمت # کا کام'),
  debit: toKhataWords(
    'Paid by the shop for repair #',
    'Dukaan ne repair # ke paise diye',
    'دکان نے مرمت # کے پیسے دیے',
  ),
}
const cutWords = toKhataWords('Kept by the shop from #', 'Wapsi # par katauti', 'واپسی # پر کٹوتی')
const priceCorrectedWords = toKhataWords(
  'Price on # corrected',
  'Bill # ki qeemat durust hui',
  'بل # کی قیمت درست ہوئی',
)
const paidCorrectedWords = toKhataWords(
  'Paid with #, corrected',
  '# ke sath ada raqam durust hui',
  'بل # کے ساتھ ادا رقم درست ہوئی',
)

/** Describes a khata row, for example as "Bill #" or "Paid with #". */
export function describeEntry(
  entry: KhataEntry,
  position: { isFirstOfEntry: boolean; isLastOfEntry: boolean },
): { what: KhataWords; note: KhataWords | null } {
  const insertNumber = (text: string) => text.replace('#', entry.document_no ?? '').trim()
  const { en, roman, ur } = findEntryWords(entry, position)
  return {
    what: { en: insertNumber(en), roman: insertNumber(roman), ur: insertNumber(ur) },
    note: findNote(entry),
  }
}

function findEntryWords(
  entry: KhataEntry,
  { isFirstOfEntry, isLastOfEntry }: { isFirstOfEntry: boolean; isLastOfEntry: boolean },
) {
  const { type, movement, memo } = entry
  if (memo === correctionMemos.cost && isFirstOfEntry) return priceCorrectedWords
  if (isCorrection(memo)) return paidCorrectedWords
  // A row that cancels an earlier row gets the same words. So does a row that takes a bill off the khata because the bill was moved
  // to another party. The amounts of these rows are on the other side (debit instead of credit, or the reverse), so swap the sides.
  const isOppositeSide = (entry.reversal_kind !== null) !== entry.is_moved_away
  const side = entry.debit_paisa > 0 !== isOppositeSide ? 'debit' : 'credit'
  if (entry.has_cut && side === 'debit' && isLastOfEntry) return cutWords
  if (movement !== 'other' && !entry.is_secret) return wordsByMovement[movement][side]
  if (type === 'repair') return labWords[side]
  if (type === 'opening_balance') return toKhataWords('Old balance #', 'Purana hisaab #', 'پرانا حساب #')
  const { en, ur } = entryWords[type]
  return toKhataWords(`${en} #`, `${en} #`, `${ur} #`)
}

/** Returns the note of a khata row: that its entry was undone or edited, or else the translated memo. */
function findNote({ type, reversal_kind, memo }: KhataEntry): KhataWords | null {
  if (reversal_kind === 'void') return toKhataWords('Undone', 'Mansookh', 'منسوخ')
  if (reversal_kind && !memo?.startsWith('Edited, replaced by '))
    return toKhataWords('Edited', 'Durust kiya gaya', 'درست کیا گیا')
  // The memo of a moved bill names both customers, and each of them gets his khata on paper.
  if (type === 'invoice' && memo?.startsWith('Moved from '))
    return toKhataWords('Customer corrected', 'Gahak durust kiya gaya', 'گاہک درست کیا گیا')
  return isCorrection(memo) ? null : translateMemo(memo)
}

const isCorrection = (memo: string | null) => memo === correctionMemos.cost || memo === correctionMemos.paid
