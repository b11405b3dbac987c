import {
  type SavedVerification,
  type Verification,
  VerificationRequest,
  type VerificationResult,
} from '../../../contract/stock/id-check.ts'
import { readKhata } from '../../books/khata.ts'
import { logActivity } from '../../core/activity.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, type RequestTo, shopStaff, subject } from '../../core/http/requests.ts'
import { recordUnitEvents } from '../moves.ts'
import { recordSkippedChecks } from '../skipped-checks.ts'
import { nameOf, readUnit, type Unit } from '../units.ts'

/** A used phone may be stolen: before it is sold the shop writes down who brought it, and what it has checked. */
export const idChecks = subject((on) => {
  on.get('/devices/:id/verification', { who: shopStaff }, async (tx, { shop }, { id }) => {
    const check = await findCheck(tx, shop, await readUnit(tx, shop, id))
    if (!check) throw new Refusal('not_found')
    return check
  })
  on.put('/devices/:id/verification', { who: shopStaff }, saveCheck)
  on.post('/devices/:id/verification/override', { who: shopStaff, once: true }, overrideCheck)
})

const columns = rawSql(Object.keys(VerificationRequest.shape).join(', '))
const nothingChecked = VerificationRequest.parse({})

async function saveCheck(
  tx: Transaction,
  asker: Asker,
  { id, ...check }: RequestTo<'PUT /devices/:id/verification'>,
): Promise<VerificationResult> {
  const { shop } = asker
  const unit = await readUnit(tx, shop, id)
  if (check.seller_party_id) await readKhata(tx, shop, check.seller_party_id)
  const { result, missing } = weigh(check)
  // Else anybody could pass a flagged phone by saving its check anew.
  if (result !== 'flagged') refuseFlagged(asker, unit)
  const override_reason = await findOverride(tx, shop, unit)

  await tx.run(sql`delete from id_check where ${ofRound(shop, unit)}`)
  await tx.run(sql`
    insert into id_check (shop_id, device_id, round, result, day, at, user_id, ${columns})
    select ${shop}::uuid, ${id}::uuid, ${unit.round}::int, ${result}::text, ${asker.day}::date, ${asker.at}::timestamptz,
      ${asker.user.id}::uuid, ${columns}
    from jsonb_populate_record(null::id_check, ${JSON.stringify(check)}::jsonb)`)

  // Half a check holds back no unit that was let pass, or that needs none.
  const whileOpen =
    unit.verification_status === 'not_required' ? 'not_required' : override_reason ? 'clear' : 'pending'
  await recordUnitEvents(tx, asker, [
    {
      unit,
      type: 'verified',
      changes: { verification_status: result === 'pending' ? whileOpen : result },
      party: check.seller_party_id,
      data: { result },
    },
  ])
  await logActivity(tx, asker, { action: 'upsert', entity: 'verification', ref: nameOf(unit) })
  return { result, missing, override_reason }
}

/** Lets a unit pass without its papers. A flagged one stays flagged: its sale asks the owner once more. */
async function overrideCheck(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /devices/:id/verification/override'>,
): Promise<VerificationResult> {
  const { shop } = asker
  const unit = await readUnit(tx, shop, id)
  refuseFlagged(asker, unit)
  const previous = unit.verification_status
  // Of a unit that has passed already there is nothing to skip, and nothing for the audit to count.
  if (previous === 'pending' || previous === 'flagged') {
    await recordSkippedChecks(tx, asker, [id], reason)
    await recordUnitEvents(tx, asker, [
      {
        unit,
        type: 'verified',
        changes: { verification_status: previous === 'pending' ? 'clear' : 'flagged' },
        data: { override: true, reason },
      },
    ])
  }
  await logActivity(tx, asker, { action: 'override', entity: 'verification', ref: nameOf(unit) })
  const { result, missing, override_reason } = (await findCheck(tx, shop, unit)) ?? {
    result: 'clear',
    missing: [],
    override_reason: null,
  }
  return { result: previous === 'flagged' ? 'flagged' : result, missing, override_reason }
}

function refuseFlagged({ user }: Asker, unit: Unit) {
  if (unit.verification_status === 'flagged' && user.role !== 'owner')
    throw new Refusal('flag_needs_owner', { unit: nameOf(unit) })
}

/** The PTA's answer, the thumb, the phone's photo and the notes are further proof: they never hold a sale back. */
function weigh(check: Verification): Omit<VerificationResult, 'override_reason'> {
  const has = {
    cnic_no: check.cnic_no?.replace(/\D/g, '').length === 13,
    cnic_front_path: check.cnic_front_path,
    cnic_back_path: check.cnic_back_path,
    seller_photo_path: check.seller_photo_path,
    egadget: check.egadget_result !== 'not_checked',
    declaration: check.declaration_signed,
  }
  const missing = (Object.keys(has) as (keyof typeof has)[]).filter((paper) => !has[paper])
  return {
    result: check.egadget_result === 'flagged' ? 'flagged' : missing.length ? 'pending' : 'clear',
    missing,
  }
}

/** Of the unit's present round. One that was only let pass has an empty check with its reason. */
export async function findCheck(
  tx: Transaction,
  shop: string,
  unit: Unit,
): Promise<SavedVerification | undefined> {
  const saved = await tx.find<Verification>(sql`select ${columns} from id_check where ${ofRound(shop, unit)}`)
  const override_reason = await findOverride(tx, shop, unit)
  if (!saved && !override_reason) return
  const check = saved ?? nothingChecked
  return { ...check, ...weigh(check), override_reason }
}

async function findOverride(tx: Transaction, shop: string, unit: Unit) {
  const latest = await tx.find<{ reason: string }>(sql`
    select reason from id_check_skip where ${ofRound(shop, unit)} order by at desc limit 1`)
  return latest?.reason ?? null
}

const ofRound = (shop: string, { id, round }: Unit) =>
  sql`shop_id = ${shop} and device_id = ${id} and round = ${round}`
