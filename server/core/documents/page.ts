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
  hiddenParts?: { shop: boolean; date: boolean }
  /** Printed below the QR code: why somebody should scan it. */
  qrCaption?: Text | undefined
}

/** Returns a page with the shop's heading: a roll of 80 mm for the format `thermal`, otherwise A4. */
export const printPage = (paper: Paper, page: Page) =>
  new DeferredAnswer((files) => renderPage(paper, page, files))

export async function renderPage(paper: Paper, page: Page, files: FileStore): Promise<FileAnswer> {
  const paperSize = paper.format === 'thermal' ? 'thermal' : page.landscape ? 'landscape' : 'a4'
  const isNumbered = page.numbered || (page.forCustomer && paperSize === 'a4')
  const pageSizeCss = {
    thermal: 'margin: 0',
    a4: 'size: A4; margin: 10mm',
    landscape: 'size: A4 landscape; margin: 10mm',
  }
  const body = html`<main class="${paperSize}">
${renderHeading(paper, page)}
${page.body}
${page.forCustomer && renderFooter(paper, page)}
</main>`
  return renderHtmlPage(paper, {
    title: [paper.localize(page.title), page.subtitle].filter(Boolean).join(' '),
    size: paperSize,
    style: `@page { ${pageSizeCss[paperSize]}${isNumbered ? `; ${pageNumberCss}` : ''} }${pageStyle}`,
    body: await embedPictures(body, [paper.shop, ...(page.branches ?? [])], files),
  })
}

const pageNumberCss =
  "@bottom-center { content: counter(page) ' / ' counter(pages); direction: ltr; font: 10px Inter, sans-serif; color: #555 }"

/**
 * Builds the complete HTML page. `body` must contain its pictures as data, because a device that makes a PDF of the page loads
 * only the fonts.
 */
export const renderHtmlPage = (
  { lang }: Paper,
  { title, size, style, body }: { title: string; size: string; style: string; body: Html },
) =>
  new FileAnswer(
    'text/html; charset=utf-8',
    html`<!doctype html>
<html lang="${lang}" dir="${lang === 'ur' ? 'rtl' : 'ltr'}">
<head>
<meta charset="utf-8">
<meta http-equiv="content-security-policy" content="${contentSecurityPolicy}">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<link rel="stylesheet" href="/api/v1/documents/fonts.css">
<style>${new Html(style)}</style>
</head>
<body data-paper="${size}">
${body}
</body>
</html>`.pieces,
  )

const contentSecurityPolicy = [
  "default-src 'none'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  'img-src data:',
  `script-src 'sha256-${createHash('sha256').update(printOnLoadScript).digest('base64')}'`,
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

// Finds the placeholders of `storedPicture`. Users can't type this tag, because brackets in their texts are escaped.
const storedPicturePattern = /<img data-stored="([^"]*)"([^>]*)>/g

async function embedPictures({ pieces }: Html, shops: string[], files: FileStore): Promise<Html> {
  const pathsByPiece = await mapInTimeSlices(pieces, (piece) =>
    Array.from(piece.matchAll(storedPicturePattern), ([, path]) => path!),
  )
  const paths = new Set(pathsByPiece.flat())
  if (!paths.size) return new Html(...pieces)
  const pictures = new Map<string, string>()
  for (const path of paths) {
    const picture = await files.find(shops, path)
    if (picture) pictures.set(path, `data:${picture.type};base64,${picture.bytes.toString('base64')}`)
  }
  const embedPicture = (_: string, path: string, otherAttributes: string) =>
    pictures.has(path) ? `<img src="${pictures.get(path)}"${otherAttributes}>` : ''
  return new Html(
    ...(await mapInTimeSlices(pieces, (piece) => piece.replace(storedPicturePattern, embedPicture))),
  )
}

/** Returns the text in the page's language, or in the other one if the shop has filled in only that. */
const pickFilledText = ({ lang }: Paper, english: string | null, urdu: string | null) =>
  lang === 'ur' ? urdu || english : english || urdu

export const shopName = (paper: Paper) =>
  pickFilledText(paper, paper.settings.name, paper.settings.name_ur) ?? ''

export const printedWord = { en: 'Printed', ur: 'پرنٹ' }

const joinFilled = (parts: unknown[], separator = ' · ') => parts.filter(Boolean).join(separator)

function renderHeading(paper: Paper, { title, subtitle, hiddenParts }: Page) {
  const { settings: shopSettings, printed, localize } = paper
  const printOptions = shopSettings.print_prefs
  const taxNumbers = [
    shopSettings.ntn && `NTN ${shopSettings.ntn}`,
    shopSettings.strn && `STRN ${shopSettings.strn}`,
    shopSettings.fbr_pos_id && `FBR POS ${shopSettings.fbr_pos_id}`,
  ].filter(Boolean)
  const lines = [
    shopSettings.legal_name !== shopSettings.name && shopSettings.legal_name,
    printOptions.tagline && pickFilledText(paper, shopSettings.tagline, shopSettings.tagline_ur),
    joinFilled([shopSettings.address, shopSettings.city], ', '),
    ltr(joinFilled([...new Set([shopSettings.phone, shopSettings.whatsapp])])),
    printOptions.owner && shopSettings.owner_name,
    printOptions.ntn &&
      taxNumbers.length > 0 &&
      html`<bdi dir="ltr">${taxNumbers.map((taxNumber, index) => html`${index > 0 && ' · '}<span class="no">${taxNumber}</span>`)}</bdi>`,
  ]
  const shopHeading = html`${printOptions.logo && storedPicture(shopSettings.logo_path, 16)}
<div class="shop"><h1><bdi>${shopName(paper)}</bdi></h1>
${lines.map((line) => line && html`<p><bdi>${line}</bdi></p>`)}</div>`
  const printDate = html`<p class="printed">${localize(printedWord)} ${ltr(formatTimestamp(printed.at))} · <bdi>${printed.by}</bdi></p>`
  return html`<header>
${!hiddenParts?.shop && shopHeading}
<div class="what"><h2>${localize(title)}</h2>
${subtitle && html`<p class="subtitle"><bdi>${subtitle}</bdi></p>`}
${!hiddenParts?.date && printDate}</div>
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
function listShopDetails({ settings: shopSettings, localize }: Paper) {
  const { business_type: type, registration_no: no, established_year: year } = shopSettings
  return [
    shopSettings.opening_hours,
    joinFilled([shopSettings.email, shopSettings.website]),
    joinFilled([
      type && localize(businessTypes[type]),
      no && localize({ en: `Reg. no. ${no}`, ur: `رجسٹریشن نمبر \u2066${no}\u2069` }),
      year && localize({ en: `Since ${year}`, ur: `قائم شدہ ${year}` }),
    ]),
  ]
}

function renderFooter(paper: Paper, { qr, qrCaption }: Page) {
  const shopSettings = paper.settings
  const printOptions = shopSettings.print_prefs
  const { bank, title, account, iban, wallet } = shopSettings.bank_details
  const lines = [
    printOptions.terms && pickFilledText(paper, shopSettings.terms, shopSettings.terms_ur),
    printOptions.bank && joinFilled([bank, title, account, iban, wallet]),
    ...listShopDetails(paper),
    printOptions.social && joinFilled(Object.values(shopSettings.social)),
    pickFilledText(paper, shopSettings.receipt_footer, shopSettings.receipt_footer_ur),
  ]
  const qrLines = printOptions.qr && qr ? [qrCode(qr), qrCaption && paper.localize(qrCaption)] : []
  const blocks = [lines, qrLines].filter((block) => block.some(Boolean))
  return (
    blocks.length > 0 &&
    html`<footer>${blocks.map((block) => html`<div>${block.map((line) => line && html`<p dir="auto">${line}</p>`)}</div>`)}</footer>`
  )
}
