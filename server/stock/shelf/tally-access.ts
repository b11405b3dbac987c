import type { ActivityAction } from '../../../contract/activity.ts'
import type { TallyAccess } from '../../../contract/stock/shelf.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, canManage, defineRoutes, owner, shopStaff } from '../../core/http/requests.ts'

/** Salesmen and technicians ask the owner for access to the sheet for counting the stock. */
export const tallyAccess = defineRoutes((on) => {
  on.get('/staff-access/stock_tally', { who: shopStaff }, readTallyAccess)
  on.post('/staff-access/stock_tally/request', { who: shopStaff, idempotent: true }, requestTallyAccess)
  on.post(
    '/staff-access/requests/:id/approve',
    { who: owner, idempotent: true },
    createDecisionHandler('pending', 'approved', 'approve'),
  )
  on.post(
    '/staff-access/requests/:id/reject',
    { who: owner, idempotent: true },
    createDecisionHandler('pending', 'rejected', 'reject'),
  )
  on.post(
    '/staff-access/requests/:id/revoke',
    { who: owner, idempotent: true },
    createDecisionHandler('approved', 'revoked', 'revoke'),
  )
})

type TallyAccessStatus = NonNullable<TallyAccess['status']>

export async function readTallyAccess(tx: Transaction, asker: Asker): Promise<TallyAccess> {
  if (canManage(asker))
    return {
      allowed: true,
      status: null,
      requests: asker.user.role === 'owner' ? await listTallyAccessRequests(tx, asker.shop) : [],
    }
  const ownRequest = await tx.find<{ status: TallyAccessStatus }>(sql`
    select status from staff_access where shop_id = ${asker.shop} and user_id = ${asker.user.id} and feature = 'stock_tally'`)
  return { allowed: ownRequest?.status === 'approved', status: ownRequest?.status ?? null, requests: [] }
}

// Lists open and approved requests, without those of users who have left the shop or become managers.
const listTallyAccessRequests = (tx: Transaction, shop: string) =>
  tx.list<TallyAccess['requests'][number]>(sql`
    select access.id, app_user.name, access.status, moment(requested_at) as requested_at, moment(decided_at) as decided_at
    from staff_access access
    join app_user on app_user.id = access.user_id
    join shop_member on shop_member.shop_id = access.shop_id and shop_member.user_id = access.user_id
    where access.shop_id = ${shop} and feature = 'stock_tally' and access.status in ('pending', 'approved')
      and is_active and role not in ('owner', 'manager')
    order by access.status = 'approved', access.requested_at`)

/** Requests access. Repeating the request changes nothing. */
async function requestTallyAccess(tx: Transaction, asker: Asker) {
  if (!canManage(asker))
    await tx.run(sql`
      insert into staff_access (shop_id, user_id, feature, status) values (${asker.shop}, ${asker.user.id}, 'stock_tally', 'pending')
      on conflict (shop_id, user_id, feature) do update set status = 'pending', requested_at = now(), decided_at = null
      where staff_access.status in ('rejected', 'revoked')`)
  await logActivity(tx, asker, { action: 'request', entity: 'stock_tally' })
}

/** Creates the handler with which the owner answers a request for the tally sheet. The same answer twice changes nothing. */
function createDecisionHandler(
  fromStatus: TallyAccessStatus,
  toStatus: TallyAccessStatus,
  action: ActivityAction,
) {
  return async (tx: Transaction, asker: Asker, { id }: { id: string }) => {
    const request = await tx.read<{ status: TallyAccessStatus; name: string }>(sql`
      select status, (select name from app_user where id = user_id) as name from staff_access where shop_id = ${asker.shop} and id = ${id}`)
    if (request.status !== fromStatus && request.status !== toStatus)
      throw new Refusal('request_answered', { name: request.name })
    await tx.run(sql`
      update staff_access set status = ${toStatus}, decided_at = now() where shop_id = ${asker.shop} and id = ${id} and status = ${fromStatus}`)
    await logActivity(tx, asker, { action, entity: 'stock_tally', ref: request.name })
  }
}
