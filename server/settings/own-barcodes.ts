import type { BarcodeChoices, BarcodeSettings } from '../../contract/settings/labels.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'

export type BarcodeNumbering = BarcodeChoices & Pick<BarcodeSettings, 'seq'>

export const readBarcodeSettings = (tx: Transaction, shop: string) =>
  tx.one<BarcodeNumbering>(sql`
    select coalesce(type, 'code128') as type, coalesce(prefix, 'VQ') as prefix, coalesce(value_mode, 'sequence') as value_mode,
      coalesce(start_number, 1) as start_number, coalesce(last_number, 0) as seq
    from shop left join barcode_setting on shop_id = shop.id left join barcode_series using (business_id)
    where shop.id = ${shop}`)

/**
 * Returns the shop's code for a number, such as VQ000123, and the text of its printed barcode. An EAN-13 barcode contains only
 * digits, so the two can differ.
 */
export function formatBarcode({ type, prefix }: Pick<BarcodeNumbering, 'type' | 'prefix'>, number: number) {
  const code = prefix + String(number).padStart(6, '0')
  if (type !== 'ean13') return { code, barcode: code }
  // Shops may use 2 for their own goods. A code that begins with 0 would be a UPC-A, and scanners would leave the 0 out.
  const prefixDigits = prefix.replace(/\D/g, '') || '2'
  const digits = (prefixDigits + String(number).padStart(12 - prefixDigits.length, '0')).slice(-12)
  const sum = [...digits].reduce((total, digit, index) => total + Number(digit) * (index % 2 ? 3 : 1), 0)
  return { code, barcode: digits + ((10 - (sum % 10)) % 10) }
}

/** Reserves the next barcodes of the business. Codes that a user has already typed for other goods are skipped. */
export async function allocateBarcodes(
  tx: Transaction,
  asker: Asker,
  settings: BarcodeNumbering,
  count: number,
) {
  const newBarcodes: ReturnType<typeof formatBarcode>[] = []
  let lastNumber = Math.max(settings.seq, settings.start_number - 1)
  while (newBarcodes.length < count) {
    const candidates = Array.from({ length: count - newBarcodes.length }, () =>
      formatBarcode(settings, ++lastNumber),
    )
    const rows = await tx.list<{ code: string }>(sql`
      with counted as (
        insert into barcode_series (business_id, last_number) values (${asker.business}, ${lastNumber})
        on conflict (business_id) do update set last_number = excluded.last_number
      )
      insert into own_barcode (business_id, code)
      select distinct ${asker.business}::uuid, unnest(${candidates.flatMap(Object.values)}::text[])
      on conflict do nothing returning code`)
    const freeCodes = new Set(rows.map(({ code }) => code))
    newBarcodes.push(
      ...candidates.filter(({ code, barcode }) => freeCodes.has(code) && freeCodes.has(barcode)),
    )
  }
  return newBarcodes
}

/** Reserves a code that a user typed, and refuses one that is already in use. */
export async function reserveTypedBarcode(tx: Transaction, asker: Asker, code: string) {
  const insertedCount = await tx.run(sql`
    insert into own_barcode (business_id, code) values (${asker.business}, ${code}) on conflict do nothing`)
  if (!insertedCount) throw new Refusal('barcode_taken', { code })
}
