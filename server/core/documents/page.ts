import { createHash } from 'node:crypto'
import type { FileStore } from '../files.ts'
import { DeferredAnswer, FileAnswer, printOnLoadScript } from '../http/answers.ts'
import { mapInTimeSlices } from '../time-slices.ts'
import { qrCode } from './codes.ts'
import { formatTimestamp } from './format.ts'
import { Html, html, ltr } from './html.ts'
import { storedPicture } from './page-elements.ts'
import { pageStyle } from './page-style.ts'
import type { Paper, Text } from './paper.ts'

export interface Page {
  title: Text
  /** The document number, or the period of a report. */
  subtitle?: string | undefined
  body: Html
  landscape?: boolean
  /** Prints "3 / 18" at the foot of each page, so that somebody notices if a page is missing. */
  numbered?: boolean
  /** For papers that a customer takes home: adds the shop's terms, bank account and greeting. */
  forCustomer?: boolean
  /** The ids of other branches, if the page shows pictures that were saved there. */
  branches?: string[]
  /** The content of the QR code at the foot of the page. */
  qr?: string
  /** Leaves out the shop's name or the print date, if the user doesn't want them. */
  without?: { shop: boolean; date: boolean }
  /** Printed below the QR code: why somebody should scan it. */
  qrSays?: Text | undefined
}

/** Returns a page with the shop's heading: a roll of 80 mm for the format `thermal`, otherwise A4. */
export const printPage = (paper: Paper, page: Page) =>
  new DeferredAnswer((files) => renderPage(paper, page, files))

export async function renderPage(paper: Paper, page: Page, files: FileStore): Promise<FileAnswer> {
  const size = paper.format === 'thermal' ? 'thermal' : page.landscape ? 'landscape' : 'a4'
  // The customer signs only the last page. So print the bill's number and the page count on each one.
  const whose = page.forCustomer && size === 'a4' && joined([shopName(paper), page.subtitle])
  const sheet = {
    thermal: 'margin: 0',
    a4: 'size: A4; margin: 10mm',
    landscape: 'size: A4 landscape; margin: 10mm',
  }
  const body = html`<main class="${size}">
${writeHeading(paper, page)}
${page.body}
${page.forCustomer && writeFoot(paper, page)}
</main>`
  return renderDocument(paper, {
    title: [paper.say(page.title), page.subtitle].filter(Boolean).join(' '),
    size,
    style: `@page { ${sheet[size]}${page.numbered || whose ? `; ${pageNumber}` : ''}${whose ? `; ${pageName(whose)}` : ''} }${pageStyle}`,
    whose,
    body: await embedPictures(body, [paper.shop, ...(page.branches ?? [])], files),
  })
}

const inTheMargin = `font: 10px Inter, 'Noto Nastaliq Urdu', sans-serif; color: #555`
const pageNumber = `@bottom-center { content: counter(page) ' / ' counter(pages); direction: ltr; ${inTheMargin} }`

/**
 * Returns the CSS that prints a text at the foot of each page. Users typed the text, so escape everything that could end the CSS
 * string.
 */
const pageName = (text: string) =>
  `@bottom-left { content: '${text.replace(/[^\p{L}\p{M}\d .·-]/gu, (sign) => `\\${sign.codePointAt(0)!.toString(16)} `)}'; ${inTheMargin} }`

/**
 * Builds the complete HTML page. `body` must contain its pictures as data, because a device that makes a PDF of the page loads
 * only the fonts. `whose`: the text at the foot of each page.
 */
export const renderDocument = (
  { lang }: Paper,
  {
    title,
    size,
    style,
    whose,
    body,
  }: { title: string; size: string; style: string; whose?: string | false | undefined; body: Html },
) =>
  new FileAnswer(
    'text/html; charset=utf-8',
    html`<!doctype html>
<html lang="${lang}" dir="${lang === 'ur' ? 'rtl' : 'ltr'}">
<head>
<meta charset="utf-8">
<meta http-equiv="content-security-policy" content="${policy}">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<link rel="stylesheet" href="/api/v1/documents/fonts.css">
<style>${new Html(style)}</style>
</head>
<body data-paper="${size}"${whose && html` data-whose="${whose}"`}>
${body}
</body>
</html>`.pieces,
  )

const policy = [
  "default-src 'none'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  'img-src data:',
  `script-src 'sha256-${createHash('sha256').update(printOnLoadScript).digest('base64')}'`,
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

// Finds the placeholders of `storedPicture`. Users can't type this tag, because brackets in their texts are escaped.
const stored = /<img data-stored="([^"]*)"([^>]*)>/g

async function embedPictures({ pieces }: Html, shops: string[], files: FileStore): Promise<Html> {
  const found = await mapInTimeSlices(pieces, (piece) =>
    Array.from(piece.matchAll(stored), ([, path]) => path!),
  )
  const paths = new Set(found.flat())
  if (!paths.size) return new Html(...pieces)
  const pictures = new Map<string, string>()
  for (const path of paths) {
    const picture = await files.find(shops, path)
    if (picture) pictures.set(path, `data:${picture.type};base64,${picture.bytes.toString('base64')}`)
  }
  const embed = (_: string, path: string, rest: string) =>
    pictures.has(path) ? `<img src="${pictures.get(path)}"${rest}>` : ''
  return new Html(...(await mapInTimeSlices(pieces, (piece) => piece.replace(stored, embed))))
}

/** Returns the text in the page's language, or in the other one if the shop has filled in only that. */
const pick = ({ lang }: Paper, english: string | null, urdu: string | null) =>
  lang === 'ur' ? urdu || english : english || urdu

export const shopName = (paper: Paper) => pick(paper, paper.settings.name, paper.settings.name_ur) ?? ''

export const printedWord = { en: 'Printed', ur: 'پرنٹ' }

const joined = (parts: unknown[], by = ' · ') => parts.filter(Boolean).join(by)

function writeHeading(paper: Paper, { title, subtitle, without }: Page) {
  const { settings: shop, printed, say } = paper
  const show = shop.print_prefs
  const taxNumbers = [
    shop.ntn && `NTN ${shop.ntn}`,
    shop.owner_cnic && `CNIC ${shop.owner_cnic}`,
    shop.strn && `STRN ${shop.strn}`,
    shop.fbr_pos_id && `FBR POS ${shop.fbr_pos_id}`,
  ].filter(Boolean)
  const lines = [
    shop.legal_name !== shop.name && shop.legal_name,
    show.tagline && pick(paper, shop.tagline, shop.tagline_ur),
    joined([shop.address, shop.city], ', '),
    ltr(joined([...new Set([shop.phone, shop.whatsapp])])),
    show.owner && shop.owner_name,
    show.ntn &&
      taxNumbers.length > 0 &&
      html`<bdi dir="ltr">${taxNumbers.map((no, at) => html`${at > 0 && ' · '}<span class="no">${no}</span>`)}</bdi>`,
  ]
  const whose = html`${show.logo && storedPicture(shop.logo_path, 16)}
<div class="shop"><h1><bdi>${shopName(paper)}</bdi></h1>
${lines.map((line) => line && html`<p><bdi>${line}</bdi></p>`)}</div>`
  const when = html`<p class="printed">${say(printedWord)} ${ltr(formatTimestamp(printed.at))} · <bdi>${printed.by}</bdi></p>`
  return html`<header>
${!without?.shop && whose}
<div class="what"><h2>${say(title)}</h2>
${subtitle && html`<p class="subtitle"><bdi>${subtitle}</bdi></p>`}
${!without?.date && when}</div>
</header>`
}

const businessTypes = {
  sole: { en: 'Sole owner', ur: 'ایک ہی مالک' },
  partnership: { en: 'Partnership', ur: 'شراکت داری' },
  company: { en: 'Company (Pvt) Ltd', ur: 'کمپنی (پرائیویٹ) لمیٹڈ' },
  aop: 'AOP',
  other: '',
}

/** Business details that are printed whenever they are filled in. */
function aboutTheShop({ settings: shop, say }: Paper) {
  const { business_type: type, registration_no: no, established_year: year } = shop
  return [
    shop.opening_hours,
    joined([shop.email, shop.website]),
    joined([
      type && say(businessTypes[type]),
      no && say({ en: `Reg. no. ${no}`, ur: `رجسٹریشن نمبر \u2066${no}\u2069` }),
      year && say({ en: `Since ${year}`, ur: `قائم شدہ ${year}` }),
    ]),
  ]
}

function writeFoot(paper: Paper, { qr, qrSays }: Page) {
  const shop = paper.settings
  const show = shop.print_prefs
  const { bank, title, account, iban, wallet } = shop.bank_details
  const lines = [
    show.terms && pick(paper, shop.terms, shop.terms_ur),
    show.bank && joined([bank, title, account, iban, wallet]),
    ...aboutTheShop(paper),
    show.social && joined(Object.values(shop.social)),
    pick(paper, shop.receipt_footer, shop.receipt_footer_ur),
  ]
  const code = show.qr && qr ? [qrCode(qr), qrSays && paper.say(qrSays)] : []
  const blocks = [lines, code].filter((block) => block.some(Boolean))
  return (
    blocks.length > 0 &&
    html`<footer>${blocks.map((block) => html`<div>${block.map((line) => line && html`<p dir="auto">${line}</p>`)}</div>`)}</footer>`
  )
}
