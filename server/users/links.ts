import { sql } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { defineRoutes, shopStaff } from '../core/http/requests.ts'
import { createToken, hashToken } from './secrets.ts'

/**
 * Links by which the Android app opens a document in the phone's browser, where the user isn't signed in. A link works for one
 * URL, and expires after ten minutes.
 */
export const links = defineRoutes((on) => {
  on.post('/auth/link', { who: shopStaff, unlogged: true }, async (tx, asker, { path }) => {
    // Parse the URL as the browser will. With two dots or a second slash in it, a path can lead to another place than it seems.
    const { origin, pathname, search, searchParams } = new URL(path, 'http://here')
    if (origin !== 'http://here' || !pathname.startsWith('/api/v1/') || searchParams.has('link'))
      throw new Refusal('unknown_address')
    const linkedUrl = pathname + search
    const token = createToken()
    await tx.run(sql`
      insert into sign_in_token (hash, sign_in_id, kind, expires_at, linked_url, shop_id)
      values (${hashToken(token)}, ${asker.signInId}, 'link', now() + interval '10 minutes', ${linkedUrl}, ${asker.shop})`)
    return { url: `${linkedUrl}${search ? '&' : '?'}link=${token}` }
  })
})
