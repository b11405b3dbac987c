import { existsSync } from 'node:fs'
import { androidApp } from '../client-files.ts'
import type { Environment } from '../core/environment.ts'

/** What the site's files say about their own place and maker. What is not set is left out of them. */
export interface Site {
  /** Without a closing slash. */
  base: string
  company: string
  person?: string
  phone?: string
  whatsapp?: string
  providerSite?: string
  repairSite?: string
  /** Where the Android app is, when the provider has one. */
  app?: string
  /** The day of the last change to what the site says. */
  updated: string
}

/** The address is never taken from a request: whoever sends one could put his own site into the answer. */
export function describeSite(environment: Environment, port: number): Site {
  const base = environment.PUBLIC_URL ?? `http://localhost:${port}`
  const addressOf = (host?: string) => host && `https://${host}`
  return {
    base,
    company: environment.VITE_PROVIDER_COMPANY,
    person: environment.VITE_PROVIDER_PERSON,
    phone: environment.VITE_PROVIDER_TEL,
    whatsapp: environment.PROVIDER_WHATSAPP ?? environment.VITE_PROVIDER_TEL,
    providerSite: addressOf(environment.VITE_PROVIDER_SITE),
    repairSite: addressOf(environment.VITE_PROVIDER_REPAIR_SITE),
    app: existsSync(androidApp(environment)) ? `${base}/app.apk` : undefined,
    updated: environment.SITE_UPDATED,
  }
}

export const compact = <Item>(items: (Item | undefined | '')[]) => items.filter(Boolean) as Item[]
