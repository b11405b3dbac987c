import { createHash } from 'node:crypto'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import { FileAnswer, LateAnswer, printStart } from '../http/answers.ts'
import { Html, html } from './html.ts'
import { drawQrCode } from './qr-code.ts'

interface Page {
  title: string
  lang: DocumentLanguage
  /** A receipt of 80 mm, or an A4 sheet. */
  size: 'thermal' | 'a4'
  body: Html
  /** Closes with the shop's terms, bank account and greeting: on what a customer takes home. */
  forCustomer?: boolean
  /** What the QR code at its foot says. */
  qr?: string
}

/**
 * Answers a printed page: the one frame of all of them, under the shop's own heading. The page stands by itself, since
 * devices draw it into a PDF: pictures lie in it, and only the fonts are asked for.
 */
export const printPage = (shop: string, settings: ShopSettings, page: Page) =>
  new LateAnswer(async (files) => {
    const { print_prefs, logo_path } = settings
    const logo = print_prefs.logo && logo_path ? await files.find(shop, logo_path) : undefined
    const picture = logo && `data:${logo.type};base64,${logo.bytes.toString('base64')}`
    return new FileAnswer('text/html; charset=utf-8', writeFrame(settings, page, picture).text)
  })

const writeFrame = (
  settings: ShopSettings,
  { title, lang, size, body, forCustomer, qr }: Page,
  logo: string | undefined,
) => html`<!doctype html>
<html lang="${lang}" dir="${lang === 'ur' ? 'rtl' : 'ltr'}">
<head>
<meta charset="utf-8">
<meta http-equiv="content-security-policy" content="${policy}">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<link rel="stylesheet" href="/api/v1/documents/fonts.css">
<style>@page { margin: ${size === 'a4' ? '10mm' : '0'} }${new Html(style)}</style>
</head>
<body>
<main class="${size}">
${writeHeading(settings, lang, logo)}
${body}
${forCustomer && writeFoot(settings, lang, qr)}
</main>
</body>
</html>`

const policy = [
  "default-src 'none'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  'img-src data:',
  `script-src 'sha256-${createHash('sha256').update(printStart).digest('base64')}'`,
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

/** The text in the page's language, or in the only one that the shop has written. */
const pick = (lang: DocumentLanguage, english: string | null, urdu: string | null) =>
  lang === 'ur' ? urdu || english : english || urdu

/** Numbers, phones and names of accounts read from left to right on an Urdu page too. */
export const ltr = (text: string | number | null | undefined) => text && html`<bdi dir="ltr">${text}</bdi>`

function writeHeading(shop: ShopSettings, lang: DocumentLanguage, logo: string | undefined) {
  const show = shop.print_prefs
  const taxNumbers = [
    shop.ntn && `NTN ${shop.ntn}`,
    shop.strn && `STRN ${shop.strn}`,
    shop.fbr_pos_id && `FBR POS ${shop.fbr_pos_id}`,
  ]
    .filter(Boolean)
    .join(' · ')
  const lines = [
    show.tagline && pick(lang, shop.tagline, shop.tagline_ur),
    [shop.address, shop.city].filter(Boolean).join(', '),
    ltr([...new Set([shop.phone, shop.whatsapp])].filter(Boolean).join(' · ')),
    show.owner && shop.owner_name,
    show.ntn && ltr(taxNumbers),
  ]
  return html`<header>
${logo && html`<img src="${logo}" alt="">`}
<h1>${pick(lang, shop.name, shop.name_ur)}</h1>
${lines.map((line) => line && html`<p dir="auto">${line}</p>`)}
</header>`
}

function writeFoot(shop: ShopSettings, lang: DocumentLanguage, qr: string | undefined) {
  const show = shop.print_prefs
  const { bank, title, account, iban, wallet } = shop.bank_details
  const lines = [
    show.terms && pick(lang, shop.terms, shop.terms_ur),
    show.bank && [bank, title, account, iban, wallet].filter(Boolean).join(' · '),
    show.social && Object.values(shop.social).filter(Boolean).join(' · '),
    pick(lang, shop.receipt_footer, shop.receipt_footer_ur),
    show.qr && qr && drawQrCode(qr),
  ]
  return (
    lines.some(Boolean) &&
    html`<footer>${lines.map((line) => line && html`<p dir="auto">${line}</p>`)}</footer>`
  )
}

// Devices cut long pages where they are white from side to side, so no line runs from top to bottom and a row keeps a
// little white below the line above it. Sizes in `px` and `em`: the picture that a device draws has another root.
const style = `
* { box-sizing: border-box; margin: 0 }
body { background: #fff; color: #111; font: 13px Inter, 'Noto Nastaliq Urdu', sans-serif; -webkit-print-color-adjust: exact }
main { margin: 0 auto; overflow-wrap: anywhere }
.a4 { max-width: 718px }
/* Printers of 80 mm rolls reach 72 mm of them. */
.thermal { max-width: 272px; padding: 8px 0 16px; font-size: 12px }
header { text-align: center; padding-bottom: 10px; border-bottom: 1px solid #111; margin-bottom: 10px }
header img { max-height: 64px; max-width: 180px }
h1 { font-size: 1.6em }
h2 { font-size: 1.2em; margin-bottom: 6px }
p { white-space: pre-line }
table { width: 100%; border-collapse: collapse }
th, td { padding: 6px; text-align: start; vertical-align: baseline; border-bottom: 1px solid #ddd }
th { font-weight: 600; border-bottom-color: #111 }
:is(th, td):first-child { padding-inline-start: 0 }
:is(th, td):last-child { padding-inline-end: 0 }
tr { break-inside: avoid }
td { min-width: 5.5em; white-space: pre-line }
/* Printing browsers align cells by their top, not by their words. */
[lang=ur] td { line-height: 2.1 }
td:is(.end, .code) { white-space: nowrap; font-variant-numeric: tabular-nums }
/* Rupees stand under rupees: on the right in Urdu too, in a column no wider than they are. */
.end { min-width: 0; width: 1%; text-align: right }
.sum td { font-weight: 700; border-top: 1px solid #111; border-bottom: 0 }
.gone { text-decoration: line-through; color: #777 }
.note { color: #555; margin-bottom: 8px }
.big { font-size: 1.8em; font-weight: 700; text-align: center; padding: 8px 0 }
dl { display: grid; grid-template-columns: auto 1fr; align-items: baseline; gap: 4px 12px; padding: 8px 0 }
dd { text-align: end }
footer { text-align: center; padding-top: 10px; margin-top: 4px; border-top: 1px solid #ddd }
footer svg { margin-top: 12px }
`
