import { useMutation } from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import type { BarcodeLookup } from '../../../contract/reports/barcodes.ts'
import { ErrorNote, FieldLabel, Notice, onEnter, Text, TextField } from '../../foundation/kit/index.ts'
import { beep, codeNotFoundText, lookupBarcode, useBarcodeScan } from '../../foundation/scan/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Shows to which goods a code belongs. The user can scan without tapping the text field first. */
export function TestScan() {
  const { pick } = useUiLanguage()
  const [typedCode, setTypedCode] = useState('')
  const codeLookup = useMutation({
    mutationFn: (code: string) => lookupBarcode(code),
    onSettled: (match) => beep(match && match.kind !== 'none' ? 'ok' : 'error'),
  })
  function lookUpCode(code: string) {
    setTypedCode('')
    codeLookup.mutate(code)
  }
  useBarcodeScan(lookUpCode, { restoresField: true })

  // Scroll to the result: the page is long, and the user may scan while he looks at another part of it.
  const resultRef = useRef<HTMLDivElement>(null)
  const { data: match, error, variables: code } = codeLookup
  useEffect(() => {
    if (match || error) resultRef.current?.scrollIntoView?.({ block: 'center' })
  }, [match, error])

  const matchText = match && describeGoods(match)
  return (
    <div className="space-y-2 border-line border-t pt-3">
      <FieldLabel label="barcode.testScan" help="barcode.testScan" />
      <Text text="barcode.testScanHint" size="sm" tone="muted" />
      <TextField
        label="barcode.testScanBox"
        dir="ltr"
        autoComplete="off"
        value={typedCode}
        onChange={setTypedCode}
        onKeyDown={onEnter(() => typedCode.trim() && lookUpCode(typedCode.trim()))}
      />
      <div ref={resultRef} aria-live="polite">
        {match && (
          <Notice tone={match.kind === 'none' ? 'payable' : 'ok'} testid="test-scan">
            <p className="font-bold wrap-anywhere">
              <bdi className="number">{code}</bdi>
            </p>
            {match.kind === 'none' && <Text text={codeNotFoundText(match.in_branch)} />}
            {match.kind === 'items' && <Text text="barcode.shared" />}
            {matchText && (
              <p>
                {pick('barcode.read')}: <bdi>{`${matchText} (${match.matched})`}</bdi>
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

const describeGoods = ({ device, item }: BarcodeLookup) =>
  device
    ? `${device.brand_name} ${device.model_name} · ${device.imei1}`
    : item && `${item.name} · ${item.sku}`
