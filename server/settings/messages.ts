import { logActivity } from '../core/activity.ts'
import { emptySql, firstOrNotFound, sql } from '../core/database/database.ts'
import { type Asker, canManage, defineRoutes, owner, shopStaff } from '../core/http/requests.ts'
import { hasFailedSql, listMessages, listOpenChannels, redirectUnsentMessages } from '../core/messages.ts'
import { nextPageSql } from '../core/pagination.ts'
import { readNotificationSettings } from '../core/shop-settings.ts'
import { scheduleDailyMessages } from './daily.ts'

export const messages = defineRoutes((on) => {
  on.get('/notifications', { who: shopStaff }, async (tx, asker, { before, failed }) =>
    listMessages(
      tx,
      sql`${mayReadSql(asker)} ${failed ? sql`and ${hasFailedSql}` : emptySql} and ${await nextPageSql(tx, asker.shop, 'message', before, ['created_at'])}`,
    ),
  )

  on.get('/notifications/:id', { who: shopStaff }, async (tx, asker, { id }) => {
    return firstOrNotFound(
      await listMessages(tx, sql`shop_id = ${asker.shop} and id = ${id} and ${mayReadSql(asker)}`),
    )
  })

  on.post(
    '/notifications/:id/mark-sent',
    { who: shopStaff, idempotent: true, unlogged: true },
    async (tx, asker, { id }) => {
      await tx.read(sql`
      update message set status = 'sent', sent_at = coalesce(sent_at, now()), error = null
      where shop_id = ${asker.shop} and id = ${id} and ${mayReadSql(asker)} returning id`)
    },
  )

  on.get('/notifications/settings', { who: owner }, (tx, asker) => readNotificationSettings(tx, asker.shop))
  on.put('/notifications/settings', { who: owner }, async (tx, asker, settings) => {
    const previousSettings = await readNotificationSettings(tx, asker.shop)
    await scheduleDailyMessages(tx, asker.shop, settings)
    for (const address of ['owner_whatsapp', 'owner_email'] as const)
      await redirectUnsentMessages(tx, asker.shop, sql`owner_only`, {
        from: previousSettings[address],
        to: settings[address],
      })
    await tx.run(
      sql`update shop set notification_settings = ${JSON.stringify(settings)} where id = ${asker.shop}`,
    )
    await logActivity(tx, asker, { action: 'notification_settings', entity: 'shop' })
    return settings
  })

  on.get('/notifications/provider', { who: shopStaff }, async (tx) => {
    const channels = await listOpenChannels(tx)
    return { whatsapp_api: channels.includes('whatsapp'), email: channels.includes('email') }
  })
})

/**
 * SQL for the messages that a user may read. Some are only for the owner. A message that contains the cost of a purchase is only
 * for the user who bought the goods, the owner and managers.
 */
const mayReadSql = (asker: Asker) =>
  sql`(not owner_only or ${asker.user.role === 'owner'}) and (bought_by is null or bought_by = ${asker.user.id} or ${canManage(asker)})`
