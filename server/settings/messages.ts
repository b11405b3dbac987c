import type { NotificationMessage } from '../../contract/settings/messages.ts'
import { logActivity } from '../core/activity.ts'
import { sql } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, owner, shopStaff, subject } from '../core/http/requests.ts'
import { nextRows } from '../core/long-lists.ts'
import { messageColumns, toMessage } from '../core/messages.ts'
import { readNotificationSettings } from '../core/shop-settings.ts'

/** The messages that the server wrote for the shop, sent by hand from its list, and which ones the owner wants. */
export const messages = subject((on) => {
  on.get(
    '/notifications',
    { who: shopStaff },
    async (tx, asker, { before }): Promise<NotificationMessage[]> => {
      const rows = await tx.list<Omit<NotificationMessage, 'link'>>(sql`
      select ${messageColumns} from message
      where ${mayRead(asker)} and ${await nextRows(tx, asker.shop, 'message', before, ['created_at'])}`)
      return rows.map(toMessage)
    },
  )

  on.post('/notifications/:id/mark-sent', { who: shopStaff, quiet: true }, async (tx, asker, { id }) => {
    const marked = await tx.run(sql`
      update message set status = 'sent', sent_at = coalesce(sent_at, now())
      where shop_id = ${asker.shop} and id = ${id} and ${mayRead(asker)}`)
    if (!marked) throw new Refusal('not_found')
  })

  on.get('/notifications/settings', { who: owner }, (tx, asker) => readNotificationSettings(tx, asker.shop))
  on.put('/notifications/settings', { who: owner }, async (tx, asker, settings) => {
    await tx.run(
      sql`update shop set notification_settings = ${JSON.stringify(settings)} where id = ${asker.shop}`,
    )
    await logActivity(tx, asker, { action: 'notification_settings', entity: 'shop' })
    return settings
  })

  // This server writes messages; it has no service that delivers them.
  on.get('/notifications/provider', { who: shopStaff }, async () => ({ whatsapp_api: false, email: false }))
})

const mayRead = ({ user }: Asker) => sql`(not for_owner or ${user.role === 'owner'})`
