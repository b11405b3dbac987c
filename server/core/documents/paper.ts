import type { DocumentFormat, DocumentLanguage } from '../../../contract/documents.ts'
import { type Paisa, type Rupees, toPaisa } from '../../../contract/money.ts'
import { formatMoney } from '../../../contract/money-text.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import type { OtherGoods } from '../../../contract/words/other-goods.ts'
import type { Transaction } from '../database/database.ts'
import { type Asker, canManage } from '../http/requests.ts'
import { readShopSettings } from '../shop-settings.ts'

/** A text in both languages of documents. */
export type Words = Record<DocumentLanguage, string>

/** Our own words, or what somebody typed. */
export type Text = Words | string

/** What every document begins with: whose it is, who asked for it, in which language and form. */
export interface Paper {
  shop: string
  settings: ShopSettings
  lang: DocumentLanguage
  format: DocumentFormat
  printed: { at: Date; by: string }
  /** Whether cost and profit may stand on it. A copy for customers turns it off for the owner too. */
  showsSecrets: boolean
  /** What the shop trades when it trades no phones. */
  goods?: OtherGoods | undefined
  say(text: Text): string
  /** With the currency, which no line's end parts from it: for sentences. Tables name it once, in the column's head. */
  money(paisa: Paisa): string
  /** The same of an amount as answers have it. */
  rupees(amount: Rupees): string
}

export async function createPaper(
  tx: Transaction,
  asker: Asker,
  { lang, format = 'a4' }: { lang: DocumentLanguage; format?: DocumentFormat },
): Promise<Paper> {
  const settings = await readShopSettings(tx, asker.shop)
  const money = (paisa: Paisa) => formatMoney(paisa, settings.currency).replaceAll(' ', '\u00a0')
  return {
    shop: asker.shop,
    settings,
    lang,
    format,
    printed: { at: asker.at, by: asker.user.name },
    showsSecrets: canManage(asker),
    goods: asker.goods,
    say: (text) => (typeof text === 'string' ? text : text[lang]),
    money,
    rupees: (amount) => money(toPaisa(amount)),
  }
}

/** A record's name in both languages, as far as it has two. */
export const bothNames = (name: string, urdu: string | null): Words => ({ en: name, ur: urdu || name })

export interface Secrecy {
  /** Cost or profit: left out for salesmen and technicians, with all that stands in it. */
  secret?: boolean
  /** Why something that sounds like cost or profit is for everybody. */
  noSecret?: string
}

const soundsSecret = /\b(cost|profit|margin|cogs|stock value)/i

/** Whether this reader may see it. What sounds like a secret and has no mark is a fault, whoever asks: so it shows at once. */
export function canShow(paper: Paper, name: Text | undefined, { secret, noSecret }: Secrecy): boolean {
  if (secret === undefined && !noSecret && typeof name === 'object' && soundsSecret.test(name.en))
    throw new Error(`"${name.en}" on a document must say who may see it: secret, or noSecret`)
  return !secret || paper.showsSecrets
}
