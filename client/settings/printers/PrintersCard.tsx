/*
 * Lets the user say which device he prints from and how each kind of printer is connected, and
 * then shows the matching steps and a test print. `PrintersCard` owns the whole setup and saves
 * each change in the local storage of the browser. The sections keep no state of their own: they
 * get their part of the setup and report partial changes upwards through `onChange`. For each
 * printer, a test goes from `asked` to either `ok` or `failed`, and these fields decide which
 * notices appear.
 */
import { FileText, Printer, ReceiptText, Tag } from 'lucide-react'
import { useId, useState } from 'react'
import {
  type PrinterKind,
  printerKinds,
  type RollSize,
  rollSizes,
} from '../../../contract/settings/printers.ts'
import { readFromLocalStorage, writeToLocalStorage } from '../../foundation/connection/localStorage.ts'
import { usePrinting } from '../../foundation/documents/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Badge,
  Button,
  ChoiceChips,
  ErrorNote,
  LabelledByContext,
  Notice,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { isNativeApp } from '../../foundation/native.ts'
import { buildTextKey, translator, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { GuideLink, SettingsCard } from '../shop/SettingsCard.tsx'

/**
 * These words are also parts of text keys, such as `printers.pc`, and are saved in the setup.
 * Renaming one needs new texts, and setups saved earlier would still contain the old word.
 */
const printingDevices = ['pc', 'phone'] as const
const connections = ['usb', 'wifi', 'bluetooth'] as const
type Device = (typeof printingDevices)[number]

interface PrinterState {
  /**
   * Without a connection the section shows neither steps nor a warning, because there is no text
   * to choose yet. The test print is offered all the same.
   */
  conn?: (typeof connections)[number]
  size?: RollSize
  /** When the user last confirmed that a test page was printed correctly. */
  ok?: string
  /** A test page was printed, and the user hasn't answered yet whether it is correct. */
  asked?: boolean
  /**
   * Set by the answer "no", and it keeps the advice for repairs on screen. A new test page, the
   * answer "yes" or a choice of connection clears it.
   */
  failed?: boolean
}

/** The printers are set up for this device, and not for the whole shop. */
type PrinterSetup = { device?: Device } & Partial<Record<PrinterKind, PrinterState>>

/**
 * Reading and writing share this key. With another key, the setups already saved on devices would
 * no longer be found.
 */
const storageKey = 'veltora.printers'

/**
 * Stored data may be absent or have another shape, so anything but a plain object becomes `{}`.
 * The tests for null and for arrays are needed because `typeof` gives 'object' for both. The
 * fields inside are not checked.
 */
function readSetup(): PrinterSetup {
  const setup = readFromLocalStorage<PrinterSetup>(storageKey)
  return setup && typeof setup === 'object' && !Array.isArray(setup) ? setup : {}
}

/** Some iPads identify themselves as a Macintosh. No Macintosh has a touch screen, so a touch screen means an iPad. */
const isAppleTouchDevice = () =>
  /iphone|ipad/i.test(navigator.userAgent) ||
  (/macintosh/i.test(navigator.userAgent) && navigator.maxTouchPoints > 1)

/**
 * This is only the first guess. Anything that is not the native app, an Apple touch device or
 * Android counts as 'pc'.
 */
const detectDevice = (): Device =>
  isNativeApp() || isAppleTouchDevice() || /android/i.test(navigator.userAgent) ? 'phone' : 'pc'

/** Explains how to connect each printer to this device. */
export function PrintersCard() {
  // `readSetup` is passed without calling it, so React runs it for the first render only and not
  // each time the card is drawn again.
  const [setup, setSetup] = useState(readSetup)
  // `update` gets the newest setup and not the one from the last render, so two quick changes
  // build on each other and neither is lost.
  const changeSetup = (update: (setup: PrinterSetup) => PrinterSetup) =>
    setSetup((current) => {
      // This merge is shallow: a returned printer replaces the saved one completely. That is why
      // the sections' `onChange` spreads `current[kind]` first. With `{ receipt: { conn: 'usb' }
      // }` saved, the change `{ asked: true }` arrives here as `{ receipt: { conn: 'usb', asked:
      // true } }`, and the connection survives.
      const newSetup = { ...current, ...update(current) }
      writeToLocalStorage(storageKey, newSetup)
      return newSetup
    })
  // A saved choice wins over the detection. The detected value is not saved, so it is worked out
  // again until the user picks a device himself.
  const device = setup.device ?? detectDevice()
  return (
    <SettingsCard
      title="printers.title"
      hint="printers.hint"
      help="settings.printers"
      tone="khata"
      icon={<Printer size={22} />}
    >
      <Text text="printers.how" />
      <GuideLink
        to="/printer-guide"
        text="printers.guide"
        hint="printers.guideHint"
        testid="printer-guide-open"
      />
      <ChoiceChips
        label="printers.device"
        options={printingDevices.map((value) => ({ value, text: `printers.${value}` as const }))}
        value={device}
        onChange={(device) => changeSetup(() => ({ device }))}
      />
      {printerKinds.map((kind) => (
        <PrinterSection
          key={kind}
          kind={kind}
          device={device}
          printer={setup[kind] ?? {}}
          onChange={(changes) => changeSetup((current) => ({ [kind]: { ...current[kind], ...changes } }))}
        />
      ))}
      <WithHelp help="settings.printers">
        <Text text="printers.perDevice" size="sm" tone="muted" />
      </WithHelp>
    </SettingsCard>
  )
}

const icons = { sticker: Tag, receipt: ReceiptText, a4: FileText }

interface SectionProps {
  kind: PrinterKind
  device: Device
  printer: PrinterState
  /**
   * Takes only the fields that change. A field given as `undefined` still overwrites the old
   * value, which is how the answer "no" removes `ok`.
   */
  onChange: (changes: PrinterState) => void
}

function PrinterSection({ kind, device, printer, onChange }: SectionProps) {
  const { pick } = useUiLanguage()
  const headingId = useId()
  // The default size is not saved. It applies until the user picks another, so an untouched
  // sticker printer is tested with `kind=sticker&size=60x40`.
  const { conn, ok, size = '60x40' } = printer
  const Icon = icons[kind]
  // Both conditions count: on an iPad where the user has chosen 'pc', the ordinary steps for a
  // computer appear.
  const hasAirPrintOnly = device === 'phone' && isAppleTouchDevice()
  // Without a connection this key ends in `phone.undefined` or `pc.undefined`, but it is used only
  // after `conn` has been checked. Not every combination needs a warning, so `translator.has`
  // decides whether one is shown.
  const warning = buildTextKey('printers.warn.', `${device}.${conn}`)
  return (
    <div
      role="group"
      aria-labelledby={headingId}
      data-testid={`printer-${kind}`}
      className="space-y-3 rounded-control border border-line p-3"
    >
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <Icon size={22} className="shrink-0 text-muted" />
        <div className="min-w-36 flex-1">
          <h3 id={headingId}>
            <Text text={`printers.kind.${kind}`} bold />
          </h3>
          <Text text={`printers.kindHint.${kind}`} size="sm" tone="muted" />
        </div>
        {ok ? (
          <Badge tone="ok" text={withValues('printers.working', { date: formatDate(ok) })} />
        ) : (
          <Badge text="printers.notTested" />
        )}
      </div>
      <ChoiceChips
        label="printers.conn"
        options={connections.map((value) => ({ value, text: `printers.c.${value}` as const }))}
        value={conn}
        onChange={(conn) => onChange({ conn, asked: false, failed: false })}
      />
      {conn && hasAirPrintOnly && <Notice>{pick('printers.byAirPrint')}</Notice>}
      {conn && !hasAirPrintOnly && (
        <>
          <FourSteps textPrefix={`printers.steps.${device}.${conn}.`} />
          {translator.has(warning) && <Notice testid="printer-warning">{pick(warning)}</Notice>}
        </>
      )}
      {kind === 'sticker' && (
        <ChoiceChips
          label="printers.size"
          options={rollSizes.map((value) => ({ value, text: { en: value.replace('x', ' × ') } }))}
          value={size}
          onChange={(size) => onChange({ size })}
        />
      )}
      <LabelledByContext value={headingId}>
        <TestPrint
          query={kind === 'sticker' ? `kind=${kind}&size=${size}` : `kind=${kind}`}
          printer={printer}
          onChange={onChange}
        />
      </LabelledByContext>
    </div>
  )
}

function TestPrint({
  query,
  printer,
  onChange,
}: { query: `kind=${string}` } & Pick<SectionProps, 'printer' | 'onChange'>) {
  const printing = usePrinting()
  function printTestPage() {
    // The question is saved before the printing starts, so it is still there when the user comes
    // back to the page after fetching the paper. If the printing fails, the error appears next to
    // it.
    onChange({ asked: true, failed: false })
    printing.start(`/api/v1/labels/printer-test?${query}`)
  }
  return (
    <>
      <Button
        full
        variant="ghost"
        size="md"
        text="printers.test"
        icon={<Printer size={18} />}
        loading={printing.isPending}
        onClick={printTestPage}
      />
      <ErrorNote error={printing.error} />
      {printer.asked && (
        <Notice tone="plain" title="printers.asked">
          <div className="flex gap-2">
            <Button
              className="flex-1"
              size="md"
              text="printers.yes"
              onClick={() => onChange({ ok: new Date().toISOString(), asked: false, failed: false })}
            />
            <Button
              variant="secondary"
              size="md"
              text="printers.no"
              onClick={() => onChange({ ok: undefined, asked: false, failed: true })}
            />
          </div>
        </Notice>
      )}
      {printer.failed && (
        <Notice tone="payable" title="printers.fixTitle">
          <FourSteps textPrefix="printers.fix." />
        </Notice>
      )}
    </>
  )
}

/**
 * The prefix must end with a dot and have texts for the steps 1 to 4. For a computer with USB it
 * is `printers.steps.pc.usb.`, and the last part is added here.
 */
function FourSteps({ textPrefix }: { textPrefix: string }) {
  const { pick, cls } = useUiLanguage()
  return (
    <ol className={`list-decimal space-y-1.5 ps-6 ${cls('md')}`}>
      {['1', '2', '3', '4'].map((step) => (
        <li key={step}>{pick(buildTextKey(textPrefix, step))}</li>
      ))}
    </ol>
  )
}
