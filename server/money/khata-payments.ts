import type { Paisa } from '../../contract/money.ts'
import { formatAmount } from '../../contract/money-text.ts'
import type { KhataRow } from '../books/khata.ts'
import type { KhataWords } from '../books/khata-words.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { laterPayments } from './debts.ts'

/** What money on the customer's khata has paid on a sale when the sale was made, from one source. */
export interface KhataPayment {
  sale_id: string
  source: keyof typeof khataSourceNames
  paisa: Paisa
}

/** Lists where the money came from that these sales took from the khata, such as an advance or an old balance. */
export const listKhataPayments = (tx: Transaction, shop: string, saleIds: string[]) =>
  tx.list<KhataPayment>(sql`
    select part.document_id as sale_id, source, sum(part.amount_paisa)::bigint as paisa
    from ${laterPayments} part
    left join debt paying on paying.shop_id = part.shop_id and paying.document_id = part.payment_id
    left join purchase on purchase.shop_id = part.shop_id and purchase.id = paying.document_id
    cross join lateral (
      select case
        when not paid_by_document then 'advance'
        when purchase.exchange_id is not null then 'exchange'
        when exists (
          select from purchase_line where shop_id = purchase.shop_id and purchase_id = purchase.id and device_id is not null
        ) then 'phone'
        when purchase.id is not null then 'goods'
        when paying.document_type in ('opening_balance', 'invoice') then paying.document_type
        else 'repair'
      end as source
    ) described
    where part.shop_id = ${shop} and part.document_id = any(${saleIds}::uuid[]) and made_by = part.document_id
    group by part.document_id, source order by source`)

const createKhataWords = (en: string, roman: string, ur: string): KhataWords => ({ en, roman, ur })

/** Each source as the customer reads it on his bill. */
export const khataSourceNames = {
  advance: createKhataWords('From your advance', 'Advance se', 'ایڈوانس سے'),
  opening_balance: createKhataWords('From your old balance', 'Purane hisaab se', 'پرانے حساب سے'),
  phone: createKhataWords(
    'From the phone that we bought from you',
    'Us phone se jo dukaan ne khareeda',
    'اس موبائل سے جو دکان نے خریدا',
  ),
  goods: createKhataWords(
    'From the goods that we bought from you',
    'Us maal se jo dukaan ne khareeda',
    'اس مال سے جو دکان نے خریدا',
  ),
  exchange: createKhataWords('From your exchange', 'Exchange se', 'ایکسچینج سے'),
  invoice: createKhataWords('From your earlier bill', 'Pichle bill se', 'پچھلے بل سے'),
  repair: createKhataWords('From your repair', 'Repair se', 'مرمت سے'),
}

/** The English words on the khata, where "you" could be the shop or the customer. */
const englishNamesWithoutYou: Record<keyof typeof khataSourceNames, string> = {
  advance: 'from the advance',
  opening_balance: 'from the old balance',
  phone: 'from the phone that the shop bought',
  goods: 'from the goods that the shop bought',
  exchange: 'from the exchange',
  invoice: 'from an earlier bill',
  repair: 'from a repair',
}

// Without this word, "from the old balance" could be read as a debt that the bill has taken over.
const paidWord = createKhataWords('Paid', 'Ada', 'ادا')

/** Adds to each sale on a khata what the khata itself has paid on it: "Paid: 3,000 from the old balance". */
export async function addKhataPaymentNotes(
  tx: Transaction,
  shop: string,
  rows: KhataRow[],
): Promise<KhataRow[]> {
  const isSale = ({ movement, debit_paisa, reversed }: KhataRow) =>
    movement === 'udhaar_given' && debit_paisa > 0 && !reversed
  const saleIds = rows.filter(isSale).map((row) => row.document_id)
  const payments = saleIds.length ? await listKhataPayments(tx, shop, saleIds) : []
  if (!payments.length) return rows
  return rows.map((row) => {
    const salePayments = payments.filter(({ sale_id }) => isSale(row) && sale_id === row.document_id)
    if (!salePayments.length) return row
    const composeNote = (language: keyof KhataWords) => {
      const texts = salePayments.map(({ source, paisa }) => {
        const name = language === 'en' ? englishNamesWithoutYou[source] : khataSourceNames[source][language]
        return `${formatAmount(paisa, { decimals: 0 })} ${name[0]!.toLowerCase()}${name.slice(1)}`
      })
      return [row.note?.[language], `${paidWord[language]}: ${texts.join(' + ')}`].filter(Boolean).join(' · ')
    }
    return { ...row, note: createKhataWords(composeNote('en'), composeNote('roman'), composeNote('ur')) }
  })
}
