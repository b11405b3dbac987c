import { Barcode } from 'lucide-react'
import type { BarcodeSettings } from '../../../contract/settings/labels.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { usePrinting } from '../../foundation/documents/index.ts'
import {
  Alert,
  Button,
  ErrorNote,
  LoadState,
  NumberField,
  SegmentedChoice,
  Text,
  TextField,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useCardForm } from '../shop/cardForm.ts'
import { AutoColumns, CardFields, SettingsCard, SideBySide } from '../shop/SettingsCard.tsx'
import { TestScan } from './TestScan.tsx'

/** Sets how the server creates new barcodes. The user can also print a test label and scan it here. */
export function BarcodeSettingsCard() {
  const { data, error, refetch } = useShopQuery('/api/v1/barcodes/settings', {
    staleTime: 0,
  })
  return (
    <SettingsCard
      title="barcode.title"
      hint="barcode.hint"
      help="barcode.card"
      tone="stock"
      icon={<Barcode size={22} />}
    >
      {data ? <BarcodeForm savedSettings={data} /> : <LoadState error={error} retry={refetch} />}
      <TestScan />
    </SettingsCard>
  )
}

const valueModes = [
  { value: 'sequence', text: 'barcode.modeSeq' },
  { value: 'imei', text: 'barcode.modeImei' },
] as const

const settingsToFields = ({ type, prefix, value_mode, start_number, seq }: BarcodeSettings) => ({
  type,
  prefix,
  value_mode,
  // The next barcode must not have a number that was already used.
  start: String(Math.max(start_number, seq + 1)),
})

function BarcodeForm({ savedSettings }: { savedSettings: BarcodeSettings }) {
  const { pick, cls } = useUiLanguage()
  const saveSettings = useShopMutation('PATCH', () => '/api/v1/barcodes/settings')
  const form = useCardForm(settingsToFields(savedSettings), async (changes) => {
    // The request replaces all settings, so load those that another device may have changed.
    const latestSettings = await apiGet('/api/v1/barcodes/settings')
    const { start, ...choices } = { ...settingsToFields(latestSettings), ...changes }
    await saveSettings.mutateAsync({ ...choices, start_number: Number(start) || 1 })
  })
  const { type, prefix, value_mode } = form.fields
  const { mobiles: sellsMobiles } = useTradeLines()
  const usesImeiAsBarcode = sellsMobiles && value_mode === 'imei'
  return (
    <>
      <CardFields form={form} testid="save-barcodes">
        <div className="space-y-2">
          <SegmentedChoice
            label="barcode.type"
            help="barcode.type"
            options={savedSettings.types.map(({ key, label }) => ({ value: key, text: { en: label } }))}
            {...form.field('type')}
          />
          <Text text="barcode.typeNote" size="sm" tone="muted" />
        </div>
        <SideBySide>
          <TextField
            label="barcode.prefix"
            help="barcode.prefix"
            dir="ltr"
            autoComplete="off"
            value={prefix}
            onChange={(text) =>
              form.change({
                prefix: text
                  .toUpperCase()
                  .replace(/[^A-Z0-9]/g, '')
                  .slice(0, 6),
              })
            }
          />
          <NumberField label="barcode.start" help="barcode.start" decimals={0} {...form.field('start')} />
        </SideBySide>
        {/* Only phones can have their IMEI as the barcode. */}
        {sellsMobiles && (
          <SegmentedChoice
            label="barcode.mode"
            help="barcode.mode"
            options={valueModes}
            {...form.field('value_mode')}
          />
        )}
        {type === 'ean13' && (usesImeiAsBarcode || /\D/.test(prefix)) && (
          <Alert kind="info" text={usesImeiAsBarcode ? 'barcode.eanImeiWarn' : 'barcode.eanPrefixWarn'} />
        )}
        <WithHelp help="barcode.next">
          <p data-testid="next-barcode" className={`text-muted ${cls('md')}`}>
            {pick('barcode.next')}:{' '}
            <bdi dir="ltr" className="number inline-block">
              <b className="text-ink">{savedSettings.next_value}</b> · {savedSettings.next_type}
            </bdi>
          </p>
        </WithHelp>
      </CardFields>
      <BarcodeActions type={type} />
    </>
  )
}

function BarcodeActions({ type }: Pick<BarcodeSettings, 'type'>) {
  const printing = usePrinting()
  const addMissingBarcodes = useShopMutation('POST', () => '/api/v1/barcodes/backfill')
  const result = addMissingBarcodes.data
  return (
    <>
      <AutoColumns>
        <WithHelp help="barcode.testPrint">
          <Button
            full
            variant="ghost"
            size="md"
            text="barcode.testPrint"
            loading={printing.isPending}
            onClick={() => printing.start(`/api/v1/barcodes/test-label?type=${type}`)}
          />
        </WithHelp>
        <WithHelp help="barcode.backfill">
          <Button
            full
            variant="ghost"
            size="md"
            text={result ? 'barcode.backfilled' : 'barcode.backfill'}
            loading={addMissingBarcodes.isPending}
            onClick={() => addMissingBarcodes.mutate(undefined)}
          />
        </WithHelp>
      </AutoColumns>
      <ErrorNote error={printing.error} />
      <ErrorNote error={addMissingBarcodes.error} />
      {result && (
        <Alert
          kind="info"
          text={withValues('barcode.backfillResult', { d: result.devices, i: result.items })}
        />
      )}
    </>
  )
}
