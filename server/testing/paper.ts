import { toPaisa } from '../../contract/money.ts'
import { formatMoney } from '../../contract/money-text.ts'
import { defaultSettings } from '../../contract/settings/settings.ts'
import { readTradeLines } from '../../contract/users/trade-lines.ts'
import type { Paper } from '../core/documents/paper.ts'
import { createFileStore } from '../core/files.ts'
import type { DeferredAnswer, FileAnswer } from '../core/http/answers.ts'

/** Creates a paper for tests of the page layout. These tests need no shop. */
export function aPaper({ lang = 'en', ...changes }: Partial<Paper> = {}): Paper {
  const settings = {
    ...defaultSettings,
    name: 'Hall Road Mobiles',
    name_ur: null,
    city: 'Lahore',
    fingerprint_staff: false,
  }
  return {
    shop: 'shop',
    settings,
    lang,
    format: 'pdf',
    printed: { at: new Date('2026-01-31T09:05:00Z'), by: 'Bilal' },
    showsSecrets: true,
    tradeLines: readTradeLines(null),
    localize: (text) => (typeof text === 'string' ? text : text[lang]),
    formatPaisa: (paisa) => formatMoney(paisa, settings.currency),
    formatRupees: (amount) => formatMoney(toPaisa(amount), settings.currency),
    ...changes,
  }
}

export const contentOf = async (answer: DeferredAnswer, files = createFileStore('no-files')) =>
  joinContent((await answer.write(files)).content)

const joinContent = (content: FileAnswer['content']) =>
  Array.isArray(content) ? content.join('') : (content as string | Buffer)
