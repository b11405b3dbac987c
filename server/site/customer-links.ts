/*
 * Turns the path of a shared bill or repair link into a title, and tests whether a path has that
 * form. One pattern does both jobs: its first group chooses the lookup and its second is the token
 * to search for. Both lookups return the same three fields, so one template builds the title.
 */
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { findSaleByToken } from '../trade/paper/codes.ts'

/**
 * `/b/Ab-12/` gives `b` and `Ab-12`; `/b/x/y` doesn't match.
 */
const linkPattern = /^\/([br])\/([\w-]+)\/?$/

export const isCustomerLink = (path: string) => linkPattern.test(path)

/**
 * The title of a shared link to a bill or repair: the shop's name and the document's number, nothing private. `undefined`: no
 * such link.
 */
export async function describeCustomerLink(database: Database, path: string): Promise<string | undefined> {
  const [, kind, token = ''] = linkPattern.exec(path) ?? []
  const paper = await database.snapshot((tx) => (kind === 'b' ? findBill(tx, token) : findRepair(tx, token)))
  return paper && `${paper.shop} · ${paper.what} ${paper.no}`
}

async function findBill(tx: Transaction, token: string) {
  const sale = await findSaleByToken(tx, token)
  if (!sale) return
  const { name } = await tx.one<{ name: string }>(sql`select name from shop where id = ${sale.shop_id}`)
  return { shop: name, what: 'Bill', no: sale.no }
}

const findRepair = (tx: Transaction, token: string) =>
  tx.find<{ shop: string; what: string; no: string }>(sql`
    select shop.name as shop, 'Repair' as what, no from repair_job
    join shop on shop.id = shop_id join business on business.id = business_id and deleted_at is null
    where status_token = ${token}`)
