import type { DocumentFormat, DocumentLanguage } from '../../../contract/documents.ts'
import { type Paisa, type Rupees, toPaisa } from '../../../contract/money.ts'
import { formatMoney } from '../../../contract/money-text.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import type { TradeLines } from '../../../contract/users/trade-lines.ts'
import type { Transaction } from '../database/database.ts'
import { type Asker, canManage } from '../http/requests.ts'
import { readShopSettings } from '../shop-settings.ts'

/** A text in both languages of documents. */
export type BilingualText = Record<DocumentLanguage, string>

/** A text of the system, or one that a user typed. */
export type Text = BilingualText | string

/** What every document needs: the shop, the user who prints it, the language and the format. */
export interface Paper {
  shop: string
  settings: ShopSettings
  lang: DocumentLanguage
  format: DocumentFormat
  printed: { at: Date; by: string }
  /** Whether cost and profit may be printed. Always false on a copy for customers. */
  showsSecrets: boolean
  tradeLines: TradeLines
  localize(text: Text): string
  /** Formats an amount with its currency, for sentences. In tables, the heading has the currency. */
  formatPaisa(paisa: Paisa): string
  /** Like `formatPaisa`, but for an amount in rupees. */
  formatRupees(amount: Rupees): string
}

export async function createPaper(
  tx: Transaction,
  asker: Asker,
  { lang, format = 'a4' }: { lang: DocumentLanguage; format?: DocumentFormat },
): Promise<Paper> {
  const settings = await readShopSettings(tx, asker.shop)
  const formatPaisa = (paisa: Paisa) => formatMoney(paisa, settings.currency).replaceAll(' ', '\u00a0')
  return {
    shop: asker.shop,
    settings,
    lang,
    format,
    printed: { at: asker.at, by: asker.user.name },
    showsSecrets: canManage(asker),
    tradeLines: asker.tradeLines,
    localize: (text) => (typeof text === 'string' ? text : text[lang]),
    formatPaisa,
    formatRupees: (amount) => formatPaisa(toPaisa(amount)),
  }
}

/** Returns a record's name in both languages. Without an Urdu name, both are equal. */
export const bilingualName = (name: string, urdu: string | null): BilingualText => ({
  en: name,
  ur: urdu || name,
})

export interface Secrecy {
  /** The part contains cost or profit, so salesmen and technicians don't see it. */
  secret?: boolean
  /** Set if the part only sounds like cost or profit, and everybody may see it. The text says why. */
  noSecret?: string
}

const secretNamePattern = /\b(cost|profit|margin|cogs|stock value)/i

/**
 * Whether the reader may see a part. Throws an error if its name sounds like cost or profit, but the part is neither marked as
 * `secret` nor as `noSecret`.
 */
export function canShow(paper: Paper, name: Text | undefined, { secret, noSecret }: Secrecy): boolean {
  if (secret === undefined && !noSecret && typeof name === 'object' && secretNamePattern.test(name.en))
    throw new Error(`"${name.en}" on a document must say who may see it: secret, or noSecret`)
  return !secret || paper.showsSecrets
}
