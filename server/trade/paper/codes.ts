import { rawSql, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { matchesDocumentNumberSql } from '../../core/document-numbers.ts'
import type { Asker } from '../../core/http/requests.ts'

/**
 * The content of the QR code on a receipt: the link to the bill, or its number if the server has no public URL. It contains no
 * spaces: a scanner types them, and a typed space presses the focused button.
 */
export const receiptCode = (
  { id, no, public_token }: { id: string; no: string; public_token: string },
  publicUrl?: string,
) => (publicUrl ? `${publicUrl}/b/${public_token}` : `${no}.${id.slice(0, 6).toUpperCase()}`)

/** The barcode on a repair slip. A slip has less room than a bill, so the barcode contains a shorter part of the id. */
export const repairSlipCode = ({ id, no }: { id: string; no: string }) =>
  `${no}.${id.slice(0, 4).toUpperCase()}`

/**
 * Returns the number of the bill or repair to which a scanned code or a pasted link belongs. Any other text is returned
 * unchanged.
 */
export const documentNumberFromCode = async (tx: Transaction, shop: string, code: string): Promise<string> =>
  (await findDocument(tx, sql`shop_id = ${shop}`, code))?.no ?? code

/** Finds the bill or repair that a code names: by its number and the beginning of its id, or by the link on its receipt or slip. */
async function findDocument(tx: Transaction, shopFilter: Sql, code: string) {
  const [, no = '', idStart] = /^(.+-\d+)\.([\da-f]{4}|[\da-f]{6})$/i.exec(code.trim()) ?? []
  const [, pathLetter, token] = /^https?:\/\/\S+\/([br])\/([\w-]+)\/?$/i.exec(code.trim()) ?? []
  if (!idStart && !token) return
  const matchingDocumentsSql = idStart
    ? sql`(select shop_id, id, no from sale union all select shop_id, id, no from repair_job) paper
        where no = ${no.toUpperCase()} and id::text like ${`${idStart.toLowerCase()}%`}`
    : sql`${rawSql(/b/i.test(pathLetter!) ? 'sale where public_token' : 'repair_job where status_token')} = ${token}`
  return tx.find<{ no: string; shop_id: string }>(
    sql`select no, shop_id from ${matchingDocumentsSql} and ${shopFilter} limit 1`,
  )
}

/** Finds the other branch that has printed this code. */
export async function findBranchByCode(tx: Transaction, { shop, business }: Asker, code: string) {
  const otherBranchesSql = sql`shop_id in (select id from shop where business_id = ${business} and id <> ${shop})`
  const document = await findDocument(tx, otherBranchesSql, code)
  return document && tx.one<{ name: string }>(sql`select name from shop where id = ${document.shop_id}`)
}

/** Finds the sale with a typed or scanned number. */
export const findSaleByNumber = (tx: Transaction, shop: string, no: string) =>
  findLatestBillVersion(
    tx,
    sql`shop_id = ${shop} and ${matchesDocumentNumberSql(sql`no`, no)} order by created_at desc`,
  )

/** Finds the sale to which the link on a receipt leads. */
export const findSaleByToken = async (tx: Transaction, token: string) =>
  /^[\w-]+$/.test(token) ? findLatestBillVersion(tx, sql`public_token = ${token}`) : undefined

/** Finds a bill or, if it was edited, its latest version. The customer may still have the receipt of the first version. */
const findLatestBillVersion = (tx: Transaction, filter: Sql) =>
  tx.find<{ shop_id: string; id: string; no: string }>(sql`
    with recursive bill as (
      (select shop_id, id, no, 0 as edits from sale where ${filter} limit 1)
      union all
      select next.shop_id, next.id, next.no, edits + 1
      from bill join sale next on next.shop_id = bill.shop_id and next.replaces_id = bill.id
    )
    select shop_id, id, no from bill order by edits desc limit 1`)
