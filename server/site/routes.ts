/*
 * Tells a visitor the provider's WhatsApp number and whether the app's file exists at that moment,
 * and passes shop requests on to be saved, with `limitShopRequests` as their `prepare` step.
 */
import { existsSync } from 'node:fs'
import { androidAppPath } from '../client-files.ts'
import { saveShopRequest } from '../control/requests.ts'
import type { Database } from '../core/database/database.ts'
import type { Environment } from '../core/environment.ts'
import { anonymous, defineRoutes, type Visitor } from '../core/http/requests.ts'
import { countOrRefuseAttempt } from '../users/attempts.ts'

/** The requests of the public website, which need no sign-in. */
export const siteRoutes = (environment: Environment) =>
  defineRoutes((on) => {
    // `null` keeps the field in the JSON; undefined would drop it.
    on.get('/public/info', { who: anonymous }, async () => ({
      whatsapp: environment.PROVIDER_WHATSAPP ?? null,
      android_app: existsSync(androidAppPath(environment)),
    }))
    on.post(
      '/public/shop-requests',
      { who: anonymous, unlogged: true, prepare: limitShopRequests },
      (tx, _, request) => saveShopRequest(tx, request),
    )
  })

/**
 * Two separate counts: one for the same phone number from several addresses, one for a single
 * address that sends many numbers.
 */
const limitShopRequests = (database: Database, { browser }: Visitor, { phone }: { phone: string }) =>
  countOrRefuseAttempt(database, [
    { key: `shop requests of ${phone}`, freeAttempts: 3, hours: 24 },
    { key: `shop requests from ${browser.ip}`, freeAttempts: 10, hours: 1 },
  ])
