import { sumOf } from '../../../contract/money.ts'
import { authorityReasons } from '../../../contract/trade/authority-reasons.ts'
import type { FbrSettings, FbrSubmission } from '../../../contract/trade/tax-authority.ts'
import { type Database, sql, type Transaction } from '../../core/database/database.ts'
import type { Environment } from '../../core/environment.ts'
import { addJob, type Job, type JobName, type JobWorker } from '../../core/jobs.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { decryptShopToken } from '../../core/vault.ts'
import { type IssuedBill, readIssuedBill } from '../paper/bill.ts'
import { mobilePhoneSaleType, submitInvoice, toFbrInvoice } from './wire.ts'

/*
 * Sends bills to the tax authority (FBR). Its service can't recognise a repeated bill, so a bill is only retried automatically if
 * it certainly wasn't sent.
 */

export const fbrJobName = (shop: string, saleId: string): JobName => ({ shop, kind: 'fbr', key: saleId })

/** Queues a bill for the tax authority, so that the sale needn't wait for the authority's server. */
export async function queueForTaxAuthority(tx: Transaction, shop: string, saleId: string) {
  const isQueued = await tx.run(sql`
    insert into fbr_submission (shop_id, sale_id, env) select shop_id, ${saleId}, env from fbr_setting where shop_id = ${shop} and enabled`)
  if (isQueued) await addJob(tx, fbrJobName(shop, saleId))
}

/** Queues a bill again that was fully returned before it was sent, and whose return was then voided. */
export async function queueAfterVoidedReturn(tx: Transaction, shop: string, saleId: string) {
  const pendingRow = await tx.find(
    sql`select 1 as here from fbr_submission where shop_id = ${shop} and sale_id = ${saleId} and status = 'pending'`,
  )
  if (pendingRow) await addJob(tx, fbrJobName(shop, saleId), { redoesExisting: true })
}

/** The lines that are sent to the tax authority: those that weren't returned. */
export const listLinesToSubmit = ({ status, lines }: IssuedBill) =>
  status === 'void' ? [] : lines.filter((line) => !line.is_returned)

type StoredFbrSettings = Pick<FbrSettings, 'enabled' | 'env' | 'kinds'> & { sealed_token: string | null }

const standardRate = { sale_type: 'Goods at standard rate (default)' }
/** The HS codes are common ones: those of mobile phones, tablets and chargers. A shop's tax adviser confirms or changes them. */
const defaultSetup: StoredFbrSettings = {
  enabled: false,
  env: 'sandbox',
  sealed_token: null,
  kinds: {
    phone: { sale_type: mobilePhoneSaleType, hs_code: '8517.1300' },
    device: { ...standardRate, hs_code: '8471.3090' },
    item: { ...standardRate, hs_code: '8504.4090' },
  },
}

export const readStoredFbrSettings = async (tx: Transaction, shop: string) =>
  (await tx.find<StoredFbrSettings>(
    sql`select enabled, env, kinds, sealed_token from fbr_setting where shop_id = ${shop}`,
  )) ?? defaultSetup

export const fbrWorker =
  (environment: Environment): JobWorker =>
  (database, job) =>
    sendBill(environment, database, job)

/**
 * Sends one bill to the tax authority, and saves the answer. Before it is sent, the time is saved in `left_at`: if no answer comes,
 * the authority may have the bill, so the bill isn't sent again by itself.
 */
async function sendBill({ DATA_DIR, FBR_URL }: Environment, database: Database, job: Job) {
  const { shop, key: saleId } = job
  const isOfSaleSql = sql`shop_id = ${shop} and sale_id = ${saleId}`
  const { submission, setup, settings, bill, isShopDeleted } = await database.snapshot(async (tx) => ({
    submission: await tx.one<
      Pick<FbrSubmission, 'status'> & Pick<StoredFbrSettings, 'env'> & { left_at: Date | null }
    >(sql`select status, env, left_at from fbr_submission where ${isOfSaleSql}`),
    setup: await readStoredFbrSettings(tx, shop),
    settings: await readShopSettings(tx, shop),
    bill: await readIssuedBill(tx, shop, saleId),
    isShopDeleted: await tx.find(sql`
      select 1 from shop join business on business.id = business_id where shop.id = ${shop} and business.deleted_at is not null`),
  }))
  const lines = listLinesToSubmit(bill)
  const saveOutcome = async (status: FbrSubmission['status'], error: string) => {
    await database.transaction((tx) =>
      tx.run(sql`
        update fbr_submission set status = ${status}, last_error = ${error}, left_at = null where ${isOfSaleSql}`),
    )
  }
  // Save the total that was filed, because the bill may change later.
  const markFiled = async (number: string) => {
    await database.transaction((tx) =>
      tx.run(sql`
        update fbr_submission set status = 'sent', last_error = '', left_at = null, fbr_invoice_no = ${number},
          filed_paisa = ${sumOf(lines, (line) => line.net_total_paisa)}
        where ${isOfSaleSql}`),
    )
  }
  // Keep `left_at`, the time of sending, because the authority may have received the bill. With it, the bill stays in the list of
  // submissions even if the shop deletes it.
  const markUnclear = async () => {
    await database.transaction((tx) =>
      tx.run(
        sql`update fbr_submission set status = 'rejected', last_error = ${authorityReasons.unclear.en} where ${isOfSaleSql}`,
      ),
    )
  }

  if (submission.status !== 'pending') return
  if (submission.left_at) return markUnclear()
  // While digital invoicing is switched off, bills stay pending. Switching it on queues them again.
  if (!setup.enabled || isShopDeleted || !lines.length) return
  if (submission.env !== setup.env) return saveOutcome('rejected', authorityReasons.other_mode.en)
  const token = await decryptShopToken(DATA_DIR, shop, setup.sealed_token)
  if (!token) return saveOutcome('rejected', authorityReasons.no_token.en)

  await database.transaction((tx) =>
    tx.run(sql`update fbr_submission set left_at = now() where ${isOfSaleSql}`),
  )
  const url = `${FBR_URL}/postinvoicedata${setup.env === 'sandbox' ? '_sb' : ''}`
  const outcome = await submitInvoice(
    url,
    token,
    toFbrInvoice({ ...bill, lines }, settings, setup),
    job.signal,
  )
  if (outcome.is === 'accepted' && outcome.number) return markFiled(outcome.number)
  if (outcome.is === 'accepted' || outcome.is === 'unclear') return markUnclear()
  if (outcome.is === 'refused') return saveOutcome('rejected', outcome.reason)
  if (outcome.is !== 'unreachable' || job.isLastTry)
    return saveOutcome('rejected', authorityReasons[outcome.is].en)
  await saveOutcome('pending', authorityReasons.unreachable.en)
  throw new Error('The tax authority could not be reached')
}
