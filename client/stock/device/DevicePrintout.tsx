import { Printer } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import type { FilePath } from '../../../contract/paths.ts'
import { readFromLocalStorage, writeToLocalStorage } from '../../foundation/connection/localStorage.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { SharePdfPanel, usePagePreview, usePrinting } from '../../foundation/documents/index.ts'
import {
  Card,
  ChoiceChips,
  Column,
  Columns,
  LoadState,
  SaveButton,
  Text,
} from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

type Format = 'thermal' | 'a4'

interface Props {
  deviceId: string
  /** Also pass `key={format}`, because each format has its own saved selection of lines. */
  format: Format
  /** The name of the PDF file. */
  fileName: string
  /** Whenever this value changes, the preview is loaded again. */
  version?: string
  /** Shown below the sheet's own buttons. */
  children?: ReactNode
}

const buildStorageKey = (format: Format) => `veltora.deviceSheet.${format}`

/** Returns the lines that the user has chosen for this printout. `null`: he hasn't chosen any yet. */
function readDeviceSheetFields(format: Format): string[] | null {
  const storedFields = readFromLocalStorage<unknown>(buildStorageKey(format))
  return Array.isArray(storedFields) ? storedFields.filter((field) => typeof field === 'string') : null
}

/** Prints the details of a unit, for a customer or to put beside the phone. The user chooses the lines and sees a preview. */
export function DeviceSheet({ deviceId, format, fileName, version, children }: Props) {
  const { pick } = useUiLanguage()
  const { data: options, error, refetch } = useShopQuery('/api/v1/devices/sheet-options')
  const [chosenFields, setChosenFields] = useState(() => readDeviceSheetFields(format))
  const print = usePrinting()

  const offeredFields = options?.fields ?? []
  const printedFields = (chosenFields ?? options?.default_fields ?? []).filter((field) =>
    offeredFields.includes(field),
  )
  const path = printedFields.length
    ? (`/api/v1/devices/${deviceId}/sheet?format=${format}&fields=${printedFields.join(',')}` as const)
    : null
  function toggleField(tappedField: string) {
    const newFields = printedFields.includes(tappedField)
      ? printedFields.filter((field) => field !== tappedField)
      : offeredFields.filter((field) => field === tappedField || printedFields.includes(field))
    setChosenFields(newFields)
    writeToLocalStorage(buildStorageKey(format), newFields)
  }

  const title = `dsheet.${format}` as const
  return (
    <Columns split={format === 'a4' ? 'wide-narrow' : 'even'}>
      <Column>
        <Card title={title} help="dsheet.page" hint="dsheet.hint">
          {!options && error ? (
            <LoadState error={error} retry={refetch} />
          ) : (
            <Preview path={path} format={format} version={version} />
          )}
        </Card>
      </Column>
      <Column>
        <div className="card space-y-3 p-4">
          <ChoiceChips
            label="dsheet.fields"
            help="dsheet.fields"
            options={offeredFields.map((field) => ({ value: field, text: buildTextKey('dsheet.f.', field) }))}
            value={printedFields}
            onChange={toggleField}
          />
          <SaveButton
            mutation={print}
            text="label.print"
            icon={<Printer size={20} />}
            disabled={!path}
            onClick={() => path && print.start(path)}
          />
          {path && <SharePdfPanel path={path} name={fileName} title={pick(title)} picker={false} />}
        </div>
        {children}
      </Column>
    </Columns>
  )
}

const frameSizes = { thermal: { width: 304, height: 520 }, a4: { width: 760, height: 760 } }

function Preview({
  path,
  format,
  version,
}: {
  path: FilePath | null
  format: Format
  version: string | undefined
}) {
  const { pick } = useUiLanguage()
  const { frame, state } = usePagePreview(path, version)
  const isShown = state === 'shown'

  // On a narrow screen, scale the whole frame, so that its lines wrap exactly as on paper.
  const { width, height } = frameSizes[format]
  const [scale, setScale] = useState(1)
  useEffect(() => {
    const container = frame.current!.parentElement!
    const observer = new ResizeObserver(() => setScale(container.clientWidth / width))
    observer.observe(container)
    return () => observer.disconnect()
  }, [frame, width])

  return (
    <div
      dir="ltr"
      className="relative mx-auto box-content overflow-hidden rounded-control border border-line"
      style={{ maxWidth: width, height: height * scale }}
    >
      <iframe
        ref={frame}
        title={pick(`dsheet.${format}`)}
        sandbox="allow-same-origin"
        style={{ width, height, scale }}
        // biome-ignore lint/plugin: a printed page isn't mirrored for Urdu
        className={`absolute origin-top-left bg-white pt-4 ${isShown ? '' : 'invisible'}`}
      />
      {!isShown && (
        <Text
          text={path ? { en: '…' } : 'dsheet.pickOne'}
          align="center"
          tone="muted"
          className="absolute inset-x-4 top-1/2"
        />
      )}
    </div>
  )
}
