/*
 * Builds the printer guide from the shared building blocks in GuideFrame.tsx and adds two pieces
 * of its own: a row of connection cards and a table of sticker sizes. Importing the module
 * registers the `pguide` texts, and rendering then looks them up by numbered keys, so the wording
 * lives in the texts and only the structure lives here. The page keeps no state.
 */
import texts from 'virtual:texts/pguide'
import { Bluetooth, Printer, Usb, Wifi } from 'lucide-react'
import { addTexts } from '../../foundation/text/dictionary.ts'
import { countList, useTextByKey } from '../words.ts'
import {
  GuideExample,
  GuideFrame,
  GuideOpening,
  GuideRows,
  GuideSection,
  GuideSteps,
  GuideTickList,
  SettingsLink,
  smallTextClass,
} from './GuideFrame.tsx'

// This runs once, when the module is first imported, and so before the page can render and ask for
// a `pguide` key.
addTexts(texts)

/**
 * `kind` becomes part of the text keys: `usb` leads to `pguide.s4.usb.t`, `.p` and `.ex`. A new
 * connection therefore needs those three texts as well as an icon.
 */
const printerConnections = [
  { kind: 'usb', Icon: Usb },
  { kind: 'wifi', Icon: Wifi },
  { kind: 'bluetooth', Icon: Bluetooth },
]

/** Explains which printer and which paper to buy, and how to connect the printer. */
export function PrinterGuidePage() {
  const getText = useTextByKey()
  // The `no` of a section matches the number in the keys inside it, as in section 7 with
  // `pguide.s7.r`. The counts are written by hand and not derived from the texts, so change both
  // together.
  return (
    <GuideFrame id="printer-guide" textGroup="pguide" testidPrefix="pg" icon={Printer}>
      <GuideOpening pointCount={4} />
      <GuideSection no={3}>
        <p>{getText('pguide.s3.p')}</p>
        <StickerTable />
        <p className={`text-muted ${smallTextClass}`}>{getText('pguide.s3.n')}</p>
      </GuideSection>
      <GuideSection no={4}>
        <ul className="grid grid-cols-1 gap-3 min-[720px]:grid-cols-3">
          {printerConnections.map(({ kind, Icon }) => (
            <li key={kind} className="flex flex-col gap-3 rounded-xl border border-line p-3.5">
              <h3 className="flex items-center gap-3 font-bold">
                <span className="grid size-10 place-items-center rounded-xl bg-emerald-tint text-emerald-deep">
                  <Icon size={20} />
                </span>
                {getText(`pguide.s4.${kind}.t`)}
              </h3>
              <p className={`grow ${smallTextClass}`}>{getText(`pguide.s4.${kind}.p`)}</p>
              <GuideExample textKey={`pguide.s4.${kind}.ex`} />
            </li>
          ))}
        </ul>
      </GuideSection>
      <GuideSection no={5}>
        <GuideTickList textGroup="pguide.s5.p" count={3} />
      </GuideSection>
      <GuideSection no={6}>
        <GuideSteps textGroup="pguide.s6.p" count={4} />
        <SettingsLink />
      </GuideSection>
      <GuideSection no={7}>
        <GuideRows textGroup="pguide.s7.r" count={5} />
      </GuideSection>
      <GuideSection no={8}>
        <GuideTickList textGroup="pguide.s8.p" count={5} />
      </GuideSection>
    </GuideFrame>
  )
}

/**
 * Rows and cells are numbered from 1: `pguide.s3.r.2.3` is the third cell of the second row. Row 1
 * is the highlighted one, so the order of the texts matters. In the first column all spaces become
 * non-breaking, then the one after the first slash becomes normal again: `a b / c d` can only wrap
 * before `c`.
 */
function StickerTable() {
  const getText = useTextByKey()
  return (
    // The table is wider than a phone.
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll it
    <div tabIndex={0} className="overflow-x-auto rounded-xl border border-line">
      <table
        className={`w-full min-w-110 ${smallTextClass} [&_:is(td,th)]:px-2 [&_:is(td,th)]:py-2.5 wide:[&_:is(td,th)]:px-3.5`}
      >
        <thead className="bg-ground text-muted">
          <tr>
            {countList(3).map((cell) => (
              <th key={cell} className="text-start font-semibold">
                {getText(`pguide.s3.h.${cell}`)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {countList(5).map((row) => (
            <tr key={row} className={`border-t border-line ${row === 1 ? 'bg-emerald-tint font-bold' : ''}`}>
              <td>
                <span dir="ltr" className="number">
                  {/* Break the line only between two sizes. */}
                  {getText(`pguide.s3.r.${row}.1`).replaceAll(' ', '\u00a0').replace('/\u00a0', '/ ')}
                </span>
              </td>
              <td>{getText(`pguide.s3.r.${row}.2`)}</td>
              <td>{getText(`pguide.s3.r.${row}.3`)}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}
