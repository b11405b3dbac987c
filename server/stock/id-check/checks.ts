import { isDeepStrictEqual } from 'node:util'
import {
  type Verification,
  VerificationRequest,
  type VerificationResult,
} from '../../../contract/stock/id-check.ts'
import { isOwnedByShop, type VerificationStatus } from '../../../contract/stock/values.ts'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import { readKhata } from '../../books/khata.ts'
import { logActivity } from '../../core/activity.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { checkStateToken, createStateToken } from '../../core/state-tokens.ts'
import { findHomeRound, matchesRoundSql, type Round, roundsInAllShopsSql } from '../branch-rounds.ts'
import { applyUnitEvents, identifyingNumbersOf } from '../moves.ts'
import { recordSkippedIdChecks } from '../skipped-checks.ts'
import { formatUnitName, listRecordsByNumber, listUnits, readUnit, type Unit } from '../units.ts'
import { needsIdCheck } from './seller.ts'

/** ID checks: a used phone may be stolen, so the shop records who sold it and what was checked. */
export const idChecks = defineRoutes((on) => {
  on.get('/devices/:id/verification', { who: shopStaff }, async (tx, { shop }, { id, at: eventSeq }) => {
    const unit = await readUnit(tx, shop, id)
    const homeRound = await findHomeRoundOfUnit(tx, unit, eventSeq)
    const { check, seller } = await readCheckAndSeller(tx, homeRound)
    const isBoughtHere = homeRound.shop_id === shop
    // If another branch bought the unit, answer even without a check, because the answer also names the seller.
    if (!check && isBoughtHere && !eventSeq) throw new Refusal('not_found')
    return {
      ...(check ?? { ...emptyCheck, ...evaluateCheck(emptyCheck), override_reason: null }),
      seller_party_id: isBoughtHere ? (seller?.id ?? null) : null,
      check_token: createStateToken(check),
      seller: seller && { name: seller.name, phone: seller.phone, cnic: seller.cnic },
      bought_in: isBoughtHere ? null : await readShopName(tx, homeRound.shop_id),
      is_past: !isDeepStrictEqual(homeRound, await findHomeRoundOfUnit(tx, unit)),
    }
  })
  on.put('/devices/:id/verification', { who: shopStaff, idempotent: true }, saveCheck)
  on.post('/devices/:id/verification/override', { who: shopStaff, idempotent: true }, skipIdCheck)
})

const checkFields = Object.keys(VerificationRequest.shape) as (keyof Verification)[]
const checkColumns = rawSql(checkFields.join(', '))
const emptyCheck = VerificationRequest.parse({})

const evidenceFields = [
  'cnic_no',
  'cnic_front_path',
  'cnic_back_path',
  'seller_photo_path',
  'thumb_path',
  'device_photos',
  'declaration_signed',
  'declaration_path',
] as const
const hasEvidence = (value: Verification[(typeof evidenceFields)[number]]) =>
  Array.isArray(value) ? value.length > 0 : Boolean(value)

async function saveCheck(
  tx: Transaction,
  asker: Asker,
  { id, check_token, ...check }: RequestTo<'PUT /devices/:id/verification'>,
): Promise<VerificationResult> {
  const unit = await readUnit(tx, asker.shop, id)
  const homeRound = await findHomeRoundOfUnit(tx, unit)
  const previousCheck = await findCheckWithCurrentFlag(tx, homeRound)
  // If another branch saves the check, keep the seller that was saved before, because he has no khata in that branch.
  if (homeRound.shop_id !== asker.shop) check.seller_party_id = previousCheck?.seller_party_id ?? null
  else if (check.seller_party_id) await readKhata(tx, asker.shop, check.seller_party_id)
  // A request that changes nothing needs no state token, because it may be a repeated one.
  const isUnchanged =
    previousCheck && checkFields.every((field) => isDeepStrictEqual(check[field], previousCheck[field]))
  if (!isUnchanged)
    checkStateToken(
      check_token === null ? createStateToken(undefined) : check_token,
      createStateToken(previousCheck),
    )
  const { result, missing } = evaluateCheck(check)
  // Only the owner may clear a flagged phone. Otherwise anybody could do it by saving the check again with another answer.
  if (result !== 'flagged') refuseFlaggedUnlessOwner(asker, unit)
  // Refuse to remove evidence, such as the photo of an identity card, after the phone was sold: the police may ask for it years
  // later. A shop that has sent the phone to another branch can't replace it either, because that branch may have bought it from
  // somebody else since.
  if (
    previousCheck &&
    !isOwnedByShop(unit.status) &&
    evidenceFields.some(
      (field) =>
        hasEvidence(previousCheck[field]) &&
        (unit.status === 'transferred'
          ? !isDeepStrictEqual(check[field], previousCheck[field])
          : !hasEvidence(check[field])),
    )
  )
    throw new Refusal('papers_stay', { unit: formatUnitName(unit) })

  await tx.run(sql`delete from id_check where ${matchesRoundSql(homeRound)}`)
  await tx.run(sql`
    insert into id_check (shop_id, device_id, round, result, day, at, user_id, ${checkColumns})
    select ${homeRound.shop_id}::uuid, ${homeRound.device_id}::uuid, ${homeRound.round}::int, ${result}::text, ${asker.day}::date,
      ${asker.at}::timestamptz, ${asker.user.id}::uuid, ${checkColumns}
    from jsonb_populate_record(null::id_check, ${JSON.stringify(check)}::jsonb)`)

  await saveStatusInAllBranches(tx, asker, unit, {
    verification_status:
      result === 'flagged' ? result : await computeIdCheckStatus(tx, homeRound, unit.verification_status),
    party: check.seller_party_id,
    data: { result },
  })
  await logActivity(tx, asker, { action: 'upsert', entity: 'verification', ref: formatUnitName(unit) })
  return { result, missing, override_reason: previousCheck?.override_reason ?? null }
}

/** Returns the status of a unit after its ID check was saved or its flag was removed. */
async function computeIdCheckStatus(
  tx: Transaction,
  homeRound: Round,
  previousStatus: VerificationStatus,
): Promise<VerificationStatus> {
  const check = await findSavedCheck(tx, homeRound)
  if (check?.result === 'clear' || check?.override_reason) return 'clear'
  if (previousStatus !== 'flagged') return previousStatus === 'clear' ? 'pending' : previousStatus
  // Old stock has no purchase, and needs no check.
  const purchase = await tx.find<Pick<Purchase, 'kind'> & Pick<Unit, 'condition'>>(sql`
    select kind, condition
    from device_event event
    join purchase on purchase.shop_id = event.shop_id and purchase.id = document_id
    join device on device.shop_id = event.shop_id and device.id = device_id
    where (event.shop_id, device_id, seq) = (${homeRound.shop_id}, ${homeRound.device_id}, ${homeRound.round})`)
  return purchase && needsIdCheck(purchase.kind, purchase.condition) ? 'pending' : 'not_required'
}

/**
 * Skips the ID check of a unit, so that it can be sold without the seller's identity card and signature. A flagged unit stays
 * flagged.
 */
async function skipIdCheck(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /devices/:id/verification/override'>,
): Promise<VerificationResult> {
  const unit = await readUnit(tx, asker.shop, id)
  refuseFlaggedUnlessOwner(asker, unit)
  const homeRound = await findHomeRoundOfUnit(tx, unit)
  const previousStatus = unit.verification_status
  // A unit that has passed already has no check to skip.
  if (previousStatus === 'pending' || previousStatus === 'flagged') {
    await recordSkippedIdChecks(tx, asker, [unit], reason)
    await saveStatusInAllBranches(tx, asker, unit, {
      verification_status: previousStatus === 'pending' ? 'clear' : 'flagged',
      data: { override: true, reason },
    })
  }
  await logActivity(tx, asker, { action: 'override', entity: 'verification', ref: formatUnitName(unit) })
  const { result, missing, override_reason } = (await findCheckWithCurrentFlag(tx, homeRound)) ?? {
    result: 'clear',
    missing: [],
    override_reason: null,
  }
  return { result, missing, override_reason }
}

/**
 * Saves the new status in all branches: a phone is flagged everywhere or nowhere. Other records of the same phone, from another
 * purchase, change only if their flag differs.
 */
async function saveStatusInAllBranches(
  tx: Transaction,
  asker: Asker,
  checkedUnit: Unit,
  {
    verification_status,
    party = null,
    data,
  }: { verification_status: VerificationStatus; party?: string | null; data: object },
) {
  const homeRound = await findHomeRoundOfUnit(tx, checkedUnit)
  const sameRoundRecords = await tx.list<{ shop: string; id: string; status: VerificationStatus }>(sql`
    select shop_id as shop, id, ${verification_status} as status
    from ${roundsInAllShopsSql(homeRound)} record join device using (shop_id, round) where id = device_id`)
  const isFlagged = verification_status === 'flagged'
  const otherRecords = []
  for (const { shop_id: shop, id, round, ...record } of await listRecordsByNumber(
    tx,
    asker.business,
    identifyingNumbersOf(checkedUnit),
  )) {
    const isOther = !sameRoundRecords.some((sameRound) => sameRound.shop === shop && sameRound.id === id)
    if (isOther && isFlagged !== (record.verification_status === 'flagged')) {
      const otherHomeRound = await findHomeRound(tx, { shop_id: shop, device_id: id, round })
      otherRecords.push({
        shop,
        id,
        status: isFlagged ? verification_status : await computeIdCheckStatus(tx, otherHomeRound, 'flagged'),
      })
    }
  }
  for (const { shop, id, status } of [...sameRoundRecords, ...otherRecords]) {
    const [unit] = await listUnits(tx, shop, sql`id = ${id}`)
    await applyUnitEvents(tx, { ...asker, shop }, [
      {
        unit: unit!,
        type: 'verified',
        changes: { verification_status: status },
        party: shop === homeRound.shop_id ? party : null,
        data,
      },
    ])
  }
}

function refuseFlaggedUnlessOwner({ user }: Asker, unit: Unit) {
  if (unit.verification_status === 'flagged' && user.role !== 'owner')
    throw new Refusal('flag_needs_owner', { unit: formatUnitName(unit) })
}

/**
 * Lists what is missing in a check. The PTA's answer, the thumbprint, the phone's photo and the notes are optional. `egadget` is
 * the police's list of stolen phones, in which the shop has to look for the phone.
 */
function evaluateCheck(check: Verification): Omit<VerificationResult, 'override_reason'> {
  const givenEvidence = {
    cnic_no: check.cnic_no?.replace(/\D/g, '').length === 13,
    cnic_front_path: check.cnic_front_path,
    cnic_back_path: check.cnic_back_path,
    seller_photo_path: check.seller_photo_path,
    egadget: check.egadget_result !== 'not_checked',
    declaration: check.declaration_signed,
  }
  const missing = (Object.keys(givenEvidence) as (keyof typeof givenEvidence)[]).filter(
    (requirement) => !givenEvidence[requirement],
  )
  return {
    result: check.egadget_result === 'flagged' ? 'flagged' : missing.length ? 'pending' : 'clear',
    missing,
  }
}

/** Finds the round under which a unit's ID check is saved. With an event of the unit's history, finds the round of that time. */
export async function findHomeRoundOfUnit(tx: Transaction, { shop_id, id, round }: Unit, eventSeq?: number) {
  const event = eventSeq
    ? await tx.read<{ round: number }>(
        sql`select round from device_event where shop_id = ${shop_id} and device_id = ${id} and seq = ${eventSeq}`,
      )
    : { round }
  return findHomeRound(tx, { shop_id, device_id: id, round: event.round })
}

interface Seller {
  id: string
  name: string
  name_ur: string | null
  phone: string | null
  cnic: string | null
  address: string | null
}

/** Reads the ID check of a round, the seller, and the bill with which the unit was bought. */
export async function readCheckAndSeller(tx: Transaction, homeRound: Round) {
  const check = await findCheckWithCurrentFlag(tx, homeRound)
  const purchase = await tx.one<{ no: string | null; at: Date; party_id: string | null }>(sql`
    select document_no as no, coalesce(purchase.at, event.at) as at, coalesce(purchase.party_id, event.party_id) as party_id
    from device_event event left join purchase on purchase.shop_id = event.shop_id and purchase.id = document_id
    where event.shop_id = ${homeRound.shop_id} and device_id = ${homeRound.device_id} and seq = ${homeRound.round}`)
  const seller = await tx.find<Seller>(sql`
    select id, name, name_ur, phone, cnic, address from party
    where shop_id = ${homeRound.shop_id} and id = ${check?.seller_party_id ?? purchase.party_id}`)
  return { check, purchase, seller: seller ?? null }
}

/** Reads the check of a round. If a branch has flagged or cleared the phone since, the returned check says so. */
async function findCheckWithCurrentFlag(tx: Transaction, homeRound: Round): Promise<SavedCheck | undefined> {
  const check = await findSavedCheck(tx, homeRound)
  const currentStatus = await tx.find<{ is_flagged: boolean }>(sql`
    select verification_status = 'flagged' as is_flagged from device
    where (shop_id, id, round) = (${homeRound.shop_id}, ${homeRound.device_id}, ${homeRound.round})`)
  if (!currentStatus || currentStatus.is_flagged === (check?.result === 'flagged')) return check
  const updatedCheck = {
    ...(check ?? emptyCheck),
    egadget_result: currentStatus.is_flagged ? 'flagged' : 'not_checked',
  } as const
  return { ...updatedCheck, ...evaluateCheck(updatedCheck), override_reason: check?.override_reason ?? null }
}

type SavedCheck = Verification & VerificationResult

/** Reads the check as it was saved. If the check was skipped, only the reason for skipping it is set. */
async function findSavedCheck(tx: Transaction, homeRound: Round): Promise<SavedCheck | undefined> {
  const savedAnswers = await tx.find<Verification>(
    sql`select ${checkColumns} from id_check where ${matchesRoundSql(homeRound)}`,
  )
  const override_reason = await findSkipReason(tx, homeRound)
  if (!savedAnswers && !override_reason) return
  const check = savedAnswers ?? emptyCheck
  return { ...check, ...evaluateCheck(check), override_reason }
}

/** Finds the reason that was given when a branch last skipped the unit's ID check. */
async function findSkipReason(tx: Transaction, homeRound: Round) {
  const latestSkip = await tx.find<{ reason: string }>(sql`
    select reason from ${roundsInAllShopsSql(homeRound)} record join id_check_skip using (shop_id, device_id, round) order by at desc limit 1`)
  return latestSkip?.reason ?? null
}

const readShopName = async (tx: Transaction, shop: string) =>
  (await tx.one<{ name: string }>(sql`select name from shop where id = ${shop}`)).name
