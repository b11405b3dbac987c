import { type NotificationMessage, NotificationSettings } from '../../contract/messages.ts'
import { note } from '../core/activity.ts'
import { sql } from '../core/database.ts'
import { messageColumns, toMessage } from '../core/messages.ts'
import { Refusal } from '../core/refusal.ts'
import { type Asker, everyone, owner, subject } from '../core/requests.ts'
import { readNotificationSettings } from '../core/shop-settings.ts'

/** The messages that the server wrote for the shop, sent by hand from its list, and which ones the owner wants. */
export const messages = subject((on) => {
  on.get('/notifications', { who: everyone }, async (tx, asker): Promise<NotificationMessage[]> => {
    const rows = await tx.list<Omit<NotificationMessage, 'link'>>(sql`
      select ${messageColumns} from message
      where shop_id = ${asker.shop} and ${mayRead(asker)}
      order by message.created_at desc, id limit 200`)
    return rows.map(toMessage)
  })

  on.post('/notifications/:id/mark-sent', { who: everyone, quiet: true }, async (tx, asker, { id }) => {
    const marked = await tx.run(sql`
      update message set status = 'sent', sent_at = coalesce(sent_at, now())
      where shop_id = ${asker.shop} and id = ${id} and ${mayRead(asker)}`)
    if (!marked) throw new Refusal('not_found')
  })

  on.get('/notifications/settings', { who: owner }, (tx, asker) => readNotificationSettings(tx, asker.shop))
  on.put(
    '/notifications/settings',
    { who: owner, body: NotificationSettings },
    async (tx, asker, settings) => {
      await tx.run(
        sql`update shop set notification_settings = ${JSON.stringify(settings)} where id = ${asker.shop}`,
      )
      await note(tx, asker, { action: 'notification_settings', entity: 'shop' })
      return settings
    },
  )

  // This server writes messages; it has no service that delivers them.
  on.get('/notifications/provider', { who: everyone }, async () => ({ whatsapp_api: false, email: false }))
})

const mayRead = ({ user }: Asker) => sql`(not for_owner or ${user.role === 'owner'})`
