import { findTaxpayerNumber } from '../../../contract/settings/settings.ts'
import { authorityReasons } from '../../../contract/trade/authority-reasons.ts'
import type { FbrSettings, FbrSubmission, FbrTestResult } from '../../../contract/trade/tax-authority.ts'
import { logActivity } from '../../core/activity.ts'
import {
  type Database,
  firstOrNotFound,
  type Sql,
  sql,
  type Transaction,
} from '../../core/database/database.ts'
import type { Environment } from '../../core/environment.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, owner, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { addJob, runJob } from '../../core/jobs.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { decryptShopToken, encryptShopToken } from '../../core/vault.ts'
import { isUnreturnedLineSql } from '../bill-sql.ts'
import { readIssuedBill } from '../paper/bill.ts'
import { fbrJobName, fbrWorker, listLinesToSubmit, readStoredFbrSettings } from './sending.ts'
import { submitInvoice, toFbrInvoice } from './wire.ts'

/** The routes for digital invoicing: the shop's settings, a test, and the bills that are sent to the tax authority. */
export function taxAuthority(environment: Environment) {
  const readToken = async (database: Database, { shop }: Asker) =>
    decryptShopToken(
      environment.DATA_DIR,
      shop,
      (await database.snapshot((tx) => readStoredFbrSettings(tx, shop))).sealed_token,
    )

  /** Encrypts the token for storage: the new one, or else the old one if it can be decrypted. */
  async function encryptToken(database: Database, asker: Asker, request: { token: string | null }) {
    const token = request.token ?? (await readToken(database, asker))
    // The token is sent in an HTTP header, so it may only contain visible ASCII characters.
    if (token && !/^[!-~]+$/.test(token)) throw new Refusal('fbr_needs_token')
    return token && encryptShopToken(environment.DATA_DIR, asker.shop, token)
  }

  return defineRoutes((on) => {
    on.get('/fbr/settings', { who: owner, prepare: readToken }, (tx, { shop }, _, token) =>
      readFbrSettings(tx, shop, token !== null),
    )
    on.put('/fbr/settings', { who: owner, prepare: encryptToken }, saveFbrSettings)
    on.post('/fbr/test', { who: owner, unlogged: true, ownTransactions: true }, async (database, asker) =>
      sendTestBill(environment, database, asker, await readToken(database, asker)),
    )
    on.get('/fbr/submissions', { who: owner }, listSubmissions)
    on.get('/fbr/invoice/:id', { who: shopStaff }, async (tx, { shop }, { id }) => {
      const [submission] = await selectSubmissions(tx, shop, sql`sale_id = ${id}`)
      return submission ?? null
    })
    on.post(
      '/fbr/submissions/:id/send',
      { who: shopStaff, unlogged: true, ownTransactions: true },
      async (database, asker, { id }) => {
        const { invoice_id } = await database.transaction((tx) => requeueBill(tx, asker, id))
        await runJob(database, fbrWorker(environment), fbrJobName(asker.shop, invoice_id))
        return database.snapshot((tx) => readSubmission(tx, asker.shop, id))
      },
    )
    on.post('/fbr/send-pending', { who: owner, idempotent: true, unlogged: true }, async (tx, { shop }) => {
      if (!(await readStoredFbrSettings(tx, shop)).enabled) throw new Refusal('fbr_off')
      await queuePendingBills(tx, shop)
    })
  })
}

async function readFbrSettings(tx: Transaction, shop: string, token_set: boolean): Promise<FbrSettings> {
  const { enabled, env, kinds } = await readStoredFbrSettings(tx, shop)
  return { enabled, env, kinds, token_set, ntn: await readNtn(tx, shop) }
}

/** Returns the shop's tax number, or an empty text if none was entered. */
async function readNtn(tx: Transaction, shop: string) {
  const { ntn } = await readShopSettings(tx, shop)
  return findTaxpayerNumber({ ntn, owner_cnic: null }) ?? ''
}

async function saveFbrSettings(
  tx: Transaction,
  asker: Asker,
  { enabled, env, kinds }: RequestTo<'PUT /fbr/settings'>,
  encryptedToken: string | null,
) {
  const { shop } = asker
  const previousSettings = await readStoredFbrSettings(tx, shop)
  // A shop that already files under its owner's CNIC goes on doing so, and can save a new token.
  if (enabled && !previousSettings.enabled && !(await readNtn(tx, shop))) throw new Refusal('fbr_needs_ntn')
  if (enabled && !encryptedToken) throw new Refusal('fbr_needs_token')
  await tx.run(sql`
    insert into fbr_setting (shop_id, enabled, env, kinds, sealed_token) values (${shop}, ${enabled}, ${env}, ${JSON.stringify(kinds)}, ${encryptedToken})
    on conflict (shop_id) do update
    set enabled = excluded.enabled, env = excluded.env, kinds = excluded.kinds, sealed_token = excluded.sealed_token`)
  if (enabled) await queuePendingBills(tx, shop)
  await logActivity(tx, asker, { action: 'update', entity: 'shop', ref: 'FBR' })
  return readFbrSettings(tx, shop, encryptedToken !== null)
}

const testLine = {
  label: 'Test phone',
  qty: 1,
  discount_paisa: 0,
  tax_rate: 18,
  tax_paisa: 1800_00,
  net_total_paisa: 11_800_00,
}

/** Sends a made-up bill to the service's validation URL, which files nothing in any mode. */
async function sendTestBill(
  { FBR_URL }: Environment,
  database: Database,
  { shop, day }: Asker,
  token: string | null,
): Promise<FbrTestResult> {
  if (!token) throw new Refusal('fbr_needs_token')
  const { settings, setup: fbrSettings } = await database.snapshot(async (tx) => ({
    settings: await readShopSettings(tx, shop),
    setup: await readStoredFbrSettings(tx, shop),
  }))
  const bill = { day, customer: null, lines: [{ ...testLine, unit: { category: 'phone' as const } }] }
  const invoice = toFbrInvoice(bill, settings, { ...fbrSettings, env: 'sandbox' })
  const outcome = await submitInvoice(
    `${FBR_URL}/validateinvoicedata_sb`,
    token,
    invoice,
    AbortSignal.timeout(20_000),
  )
  if (outcome.is === 'accepted') return { ok: true, error: '' }
  if (outcome.is === 'refused') return { ok: false, error: outcome.reason }
  return { ok: false, error: authorityReasons[outcome.is === 'unclear' ? 'unreachable' : outcome.is].en }
}

/** The shop's submissions, without bills that were deleted or fully returned before they were sent. */
const submissionsOfShopSql = (shop: string) => sql`
  fbr_submission submission join sale on sale.shop_id = submission.shop_id and sale.id = sale_id
  where submission.shop_id = ${shop}
    and (status = 'sent' or left_at is not null or exists (select from sale_line line
      where line.shop_id = submission.shop_id and line.sale_id = submission.sale_id and ${isUnreturnedLineSql}))`

/**
 * The rejected bills that the owner should know about: those of the mode in which the shop sends its bills now. Older ones stand only
 * in the settings, because a bill that somebody has filed by hand remains rejected here. The period is long, because a server that is
 * off at night may try for three weeks before it gives up.
 */
export const recentlyRejectedBillsSql = (shop: string) => sql`
  ${submissionsOfShopSql(shop)} and status = 'rejected' and submission.created_at > now() - interval '30 days'
    and env = (select env from fbr_setting where shop_id = ${shop} and enabled)`

/**
 * `left_at`: when the bill was sent, if the answer is unknown. `may_be_filed`: the authority may have the bill in spite of the
 * error.
 */
const selectSubmissions = (tx: Transaction, shop: string, filter: Sql) =>
  tx.list<FbrSubmission>(sql`
    select submission.id, sale_id as invoice_id, no as invoice_no, moment(submission.created_at) as created_at, status,
      fbr_invoice_no, last_error, status = 'rejected' and left_at is not null as may_be_filed,
      status = 'sent' and filed_paisa <> case when voided_at is null then total_paisa - returned_paisa else 0 end as has_changed
    from ${submissionsOfShopSql(shop)} and ${filter}`)

async function readSubmission(tx: Transaction, shop: string, id: string) {
  return firstOrNotFound(await selectSubmissions(tx, shop, sql`submission.id = ${id}`))
}

async function listSubmissions(
  tx: Transaction,
  { shop }: Asker,
  { limit }: RequestTo<'GET /fbr/submissions'>,
) {
  const counts = await tx.one<Record<FbrSubmission['status'], number>>(sql`
    select count(*) filter (where status = 'pending') as pending, count(*) filter (where status = 'rejected') as rejected,
      count(*) filter (where status = 'sent') as sent
    from ${submissionsOfShopSql(shop)}`)
  const rows = await selectSubmissions(
    tx,
    shop,
    sql`true order by status = 'rejected' desc, submission.created_at desc limit ${limit}`,
  )
  return { counts, rows }
}

/** Queues a bill again at a user's request, unless it is accepted or being sent. */
async function requeueBill(tx: Transaction, asker: Asker, id: string) {
  const { shop } = asker
  const submission = await readSubmission(tx, shop, id)
  if (submission.status === 'sent') return submission
  const { enabled, env } = await readStoredFbrSettings(tx, shop)
  if (!enabled) throw new Refusal('fbr_off')
  if (!listLinesToSubmit(await readIssuedBill(tx, shop, submission.invoice_id)).length)
    throw new Refusal('fbr_deleted_bill')
  if (await addJob(tx, fbrJobName(shop, submission.invoice_id), { redoesExisting: true }))
    await tx.run(sql`
      update fbr_submission set status = 'pending', last_error = '', env = ${env},
        left_at = case status when 'pending' then left_at end
      where shop_id = ${shop} and id = ${id} and status = ${submission.status}`)
  await logActivity(tx, asker, {
    action: 'report',
    entity: 'invoice',
    ref: submission.invoice_no,
  })
  return submission
}

/** Retries all pending bills within seconds, without waiting for their next try. */
async function queuePendingBills(tx: Transaction, shop: string) {
  for (const { invoice_id } of await selectSubmissions(tx, shop, sql`status = 'pending'`))
    await addJob(tx, fbrJobName(shop, invoice_id), { redoesExisting: true })
}
