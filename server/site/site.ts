import { existsSync } from 'node:fs'
import { androidAppPath } from '../client-files.ts'
import type { Environment } from '../core/environment.ts'

/** What the website's files say about the site and the provider. Values that aren't set are left out. */
export interface Site {
  /** The URL of the site, without a trailing slash. */
  baseUrl: string
  company: string
  person?: string
  phone?: string
  whatsapp?: string
  providerSite?: string
  repairSite?: string
  /** The URL of the Android app. Absent: the provider offers none. */
  androidAppUrl?: string
  /** The date of the last change to the website's texts. */
  updatedOn: string
}

/**
 * Collects the facts for the website's files. The site's URL comes from the settings and never from a request: an attacker could
 * put his own site into the answer.
 */
export function describeSite(environment: Environment, port: number): Site {
  const baseUrl = environment.PUBLIC_URL ?? `http://localhost:${port}`
  const toHttpsUrl = (host?: string) => host && `https://${host}`
  return {
    baseUrl,
    company: environment.VITE_PROVIDER_COMPANY,
    person: environment.VITE_PROVIDER_PERSON,
    phone: environment.VITE_PROVIDER_TEL,
    whatsapp: environment.PROVIDER_WHATSAPP ?? environment.VITE_PROVIDER_TEL,
    providerSite: toHttpsUrl(environment.VITE_PROVIDER_SITE),
    repairSite: toHttpsUrl(environment.VITE_PROVIDER_REPAIR_SITE),
    androidAppUrl: existsSync(androidAppPath(environment)) ? `${baseUrl}/app.apk` : undefined,
    updatedOn: environment.SITE_UPDATED,
  }
}

export const compact = <Item>(items: (Item | undefined | '')[]) => items.filter(Boolean) as Item[]
