import { useMutation } from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import type { BarcodeLookup } from '../../../contract/reports/barcodes.ts'
import { ErrorNote, FieldLabel, Notice, onEnter, Text, TextField } from '../../foundation/kit/index.ts'
import { beep, codeNotFoundText, lookupBarcode, useBarcodeScan } from '../../foundation/scan/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Shows to which goods a code belongs. The user can scan without tapping the text field first. */
export function TestScan() {
  const { pick } = useUiLanguage()
  const [typed, setTyped] = useState('')
  const lookup = useMutation({
    mutationFn: (code: string) => lookupBarcode(code),
    onSettled: (found) => beep(found && found.kind !== 'none' ? 'ok' : 'error'),
  })
  function look(code: string) {
    setTyped('')
    lookup.mutate(code)
  }
  useBarcodeScan(look, { untyped: true })

  // Scroll to the result: the page is long, and the user may scan while he looks at another part of it.
  const result = useRef<HTMLDivElement>(null)
  const { data: found, error, variables: code } = lookup
  useEffect(() => {
    if (found || error) result.current?.scrollIntoView?.({ block: 'center' })
  }, [found, error])

  const goods = found && goodsText(found)
  return (
    <div className="space-y-2 border-line border-t pt-3">
      <FieldLabel label="barcode.testScan" help="barcode.testScan" />
      <Text text="barcode.testScanShows" size="sm" tone="muted" />
      <TextField
        label="barcode.testScanBox"
        dir="ltr"
        autoComplete="off"
        value={typed}
        onChange={setTyped}
        onKeyDown={onEnter(() => typed.trim() && look(typed.trim()))}
      />
      <div ref={result} aria-live="polite">
        {found && (
          <Notice tone={found.kind === 'none' ? 'payable' : 'ok'} testid="test-scan">
            <p className="font-bold wrap-anywhere">
              <bdi className="number">{code}</bdi>
            </p>
            {found.kind === 'none' && <Text text={codeNotFoundText(found.in_branch)} />}
            {goods && (
              <p>
                {pick('barcode.read')}: <bdi>{`${goods} (${found.matched})`}</bdi>
              </p>
            )}
          </Notice>
        )}
        {/* Show a failed request as an error. "Item not found" would be wrong, because the label may be fine. */}
        <ErrorNote error={error} />
      </div>
    </div>
  )
}

const goodsText = ({ device, item }: BarcodeLookup) =>
  device
    ? `${device.brand_name} ${device.model_name} · ${device.imei1}`
    : item && `${item.name} · ${item.sku}`
