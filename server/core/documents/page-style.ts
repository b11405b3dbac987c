import { pageWidths } from './tables.ts'

// The CSS of printed pages. A device that makes a PDF cuts long pages where a horizontal strip is white. So tables have no
// vertical lines and no background. Don't use `rem`, which has another size on the device.
export const pageStyle = `
* { box-sizing: border-box; margin: 0 }
body { background: #fff; color: #111; font: 12px Inter, 'Noto Nastaliq Urdu', sans-serif; -webkit-print-color-adjust: exact }
main { margin: 0 auto; overflow-wrap: anywhere; --quiet: #555; --rule: #ddd }
.a4 { max-width: ${pageWidths.a4}px }
.landscape { max-width: ${pageWidths.landscape}px }
p, dd { white-space: pre-line }
img { max-width: 100% }

header { display: flex; gap: 14px; align-items: flex-start; padding-bottom: 10px; border-bottom: 2px solid #111; margin-bottom: 12px }
header img { max-width: 160px }
h1, h2 { font-size: 19px }
.shop { flex: 1 }
.shop p, .printed { font-size: 10.5px; color: var(--quiet) }
.no { white-space: nowrap }
.what { text-align: end; max-width: 50% }
.subtitle { font-size: 13px; font-weight: 600 }
h3, h4 { font-size: 13px; margin: 16px 0 4px; break-after: avoid }
h3.section { font-size: 17px; margin-top: 32px; padding-bottom: 5px; border-bottom: 2px solid #111 }
.person { display: flex; flex-wrap: wrap; align-items: baseline; column-gap: 14px; margin-bottom: 8px }
.person b { font-size: 22px }
/* Nastaliq letters rise above their line, and would touch the heading. */
[lang=ur] .person { padding-top: 8px }
.note { color: var(--quiet); margin: 4px 0 }
.text { margin: 8px 0 }
.stamp { border: 2px solid #111; margin: 8px 0; padding: 4px; text-align: center; font-size: 1.5em; font-weight: 700 }
.result { margin-top: 14px; font-size: 15px; font-weight: 700; break-before: avoid; break-inside: avoid }
.amount { text-align: center; padding: 6px 0 }
.amount b { font-size: 26px }
.gone { text-decoration: line-through; color: var(--quiet) }

table { width: 100%; border-collapse: collapse; margin-bottom: 6px }
tr, table.short, .figures, .closing { break-inside: avoid }
th, td { padding: 0.28em 0.5em; text-align: start; vertical-align: baseline; border-bottom: 1px solid var(--rule) }
:is(th, td):first-child { padding-inline-start: 0 }
:is(th, td):last-child { padding-inline-end: 0 }
th { font-weight: 600; border-bottom-color: #111; vertical-align: bottom; overflow-wrap: normal }
th small { font-size: 0.9em; font-weight: 400; color: var(--quiet) }
td { white-space: pre }
td.long { white-space: pre-line }
/* When printing, browsers align cells by their top instead of by their text. */
[lang=ur] td { line-height: 2.1; padding-block: 0.5em 0 }
[lang=ur] th { padding-top: 0.6em }
/* Align amounts on the right, also in Urdu, so that the digits are below each other. */
.end { text-align: right; font-variant-numeric: tabular-nums }
[dir=ltr] .end + :not(.end) { padding-left: 1.2em }
[dir=rtl] th.end:last-child { width: 1%; white-space: nowrap }
.strong, .subtotal, .group, .total { font-weight: 700 }
.group, .above { break-after: avoid }
.group td { padding-top: 1em }
.above td { border-bottom: 0; padding-bottom: 0 }
[lang=ur] .above td { line-height: normal }
.subtotal, .total { break-before: avoid }
.total td { border-top: 2px solid #111; border-bottom: 0 }
.total + .total td { border-top: 0 }
.tick { display: inline-block; width: 1.1em; height: 1.1em; border: 1px solid #111; vertical-align: middle }

dl { margin: 8px 0 }
dt { color: var(--quiet) }
dl > div { break-inside: avoid }
.figures { display: flex; flex-wrap: wrap; gap: 10px 32px; margin: 10px 0 14px }
.figures dt { font-size: 10.5px; font-weight: 400 }
.figures dd { font-size: 16px; font-weight: 700 }
/* Nastaliq letters rise above their line: at the top of a page, the tips of a title would be printed on the page before. */
[lang=ur] h3.section { margin-top: 20px; padding-top: 12px }
[lang=ur] .section ~ h4 { margin-top: 8px; padding-top: 8px }
.section ~ .figures { column-gap: 16px; align-items: flex-end }
.section ~ .figures > div { width: min-content; min-width: 130px; overflow-wrap: normal }
.section ~ .text { margin: 4px 0; font-size: 11px }
.facts { display: grid; grid-template-columns: 1fr 1fr; column-gap: 40px }
.totals { width: 300px; margin-inline-start: auto }
:is(.facts, .totals) > div { display: flex; justify-content: space-between; align-items: baseline; gap: 12px; padding: 2px 0 }
:is(.facts, .totals) dt { flex: none; max-width: 60% }
:is(.facts, .totals) dd { text-align: end }
.a4 .facts dt { width: 36% }
.a4 .facts dd { flex: 1; text-align: start }
.totals .part dt { padding-inline-start: 12px }
.totals .strong { font-size: 1.25em; border-top: 1px solid #111; margin-top: 2px }
.strong dt { color: inherit }
.goods { margin: 14px 0 0 }
.goods td small { display: block; font-size: 0.9em; color: var(--quiet) }
/* Print IMEIs side by side if there is room. Otherwise two phones would push the signatures to a second sheet. */
.a4 .goods td small { display: inline-block; margin-inline-end: 1.2em }
.a4 .goods td.long > b { display: block }
.goods .numbers small { display: inline-block; margin-inline-end: 1.2em; font-variant-numeric: tabular-nums }
.a4 .goods td { padding-block: 0.6em }
[lang=ur] .a4 .goods td { padding-block: 0.4em 0.1em }
.a4 .goods .end { width: 15% }
[lang=ur] .goods .above td { line-height: 1.9 }
.sums + .sums .totals { margin-top: 0 }
.a4 .sums { display: flex; flex-direction: row-reverse; gap: 40px; align-items: last baseline }
.a4 .sums > div { flex: 1 }
.sums .totals { flex: none }
.a4 .sums .result { margin-top: 0 }
.sums .strong:first-child { border-top: 0 }
.plan { break-inside: avoid }
.a4 .dues { display: flex; gap: 40px; align-items: flex-start }
.a4 .dues table { flex: 0 1 50% }
.seal { text-align: center; margin-top: 12px; break-inside: avoid }
.seal svg { margin-top: 10px }
.signatures { display: flex; gap: 24px; align-items: flex-end; margin-top: 20px; text-align: center; break-inside: avoid }
.signatures > div { flex: 1 }
.signed, .thumb { display: flex; align-items: flex-end; justify-content: center; margin: 0 auto 4px }
.signed { height: 17mm; max-width: 60mm; border-bottom: 1px solid #111 }
.thumb { height: 26mm; width: 26mm; border: 1px solid #111 }
.bars, .no-bars { display: block; margin: 8px auto; text-align: center }
footer { text-align: center; padding-top: 10px; margin-top: 12px; border-top: 1px solid var(--rule); break-inside: avoid }
.a4 footer { display: flex; gap: 32px; align-items: center; justify-content: center }
.a4 footer div + div { flex: none }
.thermal footer svg { margin-top: 12px }

/* Printers with rolls of 80 mm print only 72 mm, and have no grey. */
.thermal { max-width: ${pageWidths.thermal}px; padding: 8px 0 16px; --quiet: #111; --rule: #888 }
.thermal :is(header, .facts) { display: block }
.thermal :is(header, .what, .person, .result) { text-align: center; max-width: none }
.thermal .what { margin-top: 8px }
.thermal :is(h2, .result) { font-size: 14px }
.thermal .person { flex-direction: column; align-items: center; margin-bottom: 0 }
.thermal .person b { font-size: 18px }
.thermal .totals { width: auto }
.thermal .sums .note { text-align: center; font-size: 11px }
/* There are also rolls of 58 mm. Browsers print a page smaller if it is too wide, but only if it extends to the right. */
@media print {
  [dir=rtl], [dir=rtl] body { direction: ltr }
  [dir=rtl] main { direction: rtl; min-width: min-content }
}
`
