import type { NotificationMessage } from '../../contract/messages.ts'
import { sql } from '../core/database.ts'
import { type MessageRow, toMessage } from '../core/messages.ts'
import { Refusal } from '../core/refusal.ts'
import { type Asker, everyone, subject } from '../core/requests.ts'

/** The messages that the server wrote for the shop, sent by hand from its list. */
export const messages = subject((on) => {
  on.get('/notifications', { who: everyone }, async (tx, asker): Promise<NotificationMessage[]> => {
    const rows = await tx.list<MessageRow>(sql`
      select id, channel, recipient, created_at, status, body, error from message
      where shop_id = ${asker.shop} and ${mayRead(asker)}
      order by created_at desc, id limit 200`)
    return rows.map(toMessage)
  })

  on.post('/notifications/:id/mark-sent', { who: everyone, quiet: true }, async (tx, asker, { id }) => {
    const marked = await tx.run(sql`
      update message set status = 'sent', sent_at = coalesce(sent_at, now())
      where shop_id = ${asker.shop} and id = ${id} and ${mayRead(asker)}`)
    if (!marked) throw new Refusal('not_found')
  })

  // This server writes messages; it has no service that delivers them.
  on.get('/notifications/provider', { who: everyone }, async () => ({ whatsapp_api: false, email: false }))
})

const mayRead = ({ user }: Asker) => sql`(not for_owner or ${user.role === 'owner'})`
