import { useMutation } from '@tanstack/react-query'
import { Landmark } from 'lucide-react'
import { translateAuthorityReason } from '../../../contract/trade/authority-reasons.ts'
import type { FbrSettings } from '../../../contract/trade/tax-authority.ts'
import { type FbrKind, fbrKinds } from '../../../contract/trade/values.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { apiGet, apiPost } from '../../foundation/connection/requests.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  Alert,
  Button,
  ErrorNote,
  LoadState,
  OnOffField,
  SegmentedChoice,
  TextField,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useCardForm } from './cardForm.ts'
import { FbrSubmissions } from './FbrSubmissions.tsx'
import { CardFields, GuideLink, SettingsCard } from './SettingsCard.tsx'

/** The settings for digital invoices to the tax authority (FBR). The server never sends the saved token back to a browser. */
export function FbrSettingsCard() {
  const { data: savedSettings, error, refetch } = useShopQuery('/api/v1/fbr/settings', { staleTime: 0 })
  if (!savedSettings && !error) return null
  return (
    <SettingsCard
      addsTitleToButtonNames={false}
      title="fbr.title"
      hint="fbr.hint"
      help="fbr.what"
      icon={<Landmark size={22} />}
    >
      <GuideLink to="/fbr-guide" text="fguide.open" hint="fguide.openHint" testid="fbr-guide-open" />
      {savedSettings ? (
        <>
          {!savedSettings.ntn && <Alert kind="info" text="fbr.needNtn" />}
          <FbrForm savedSettings={savedSettings} />
          <FbrTest hasToken={savedSettings.token_set} />
          <FbrSubmissions />
        </>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </SettingsCard>
  )
}

/**
 * Converts the saved settings into the fields of the form. The tax authority distinguishes phones, other units (`device`) and
 * accessories (`item`). Each kind of goods has a sale type and a customs code (HS code).
 */
const settingsToFields = ({ enabled, env, kinds }: FbrSettings) => ({
  enabled,
  env,
  token: '',
  phone_type: kinds.phone.sale_type,
  phone_code: kinds.phone.hs_code,
  device_type: kinds.device.sale_type,
  device_code: kinds.device.hs_code,
  item_type: kinds.item.sale_type,
  item_code: kinds.item.hs_code,
})

function fieldsToRequest({ enabled, env, token, ...texts }: ReturnType<typeof settingsToFields>) {
  const kindSettings = (kind: FbrKind) => ({
    sale_type: texts[`${kind}_type`],
    hs_code: texts[`${kind}_code`],
  })
  const kinds = { phone: kindSettings('phone'), device: kindSettings('device'), item: kindSettings('item') }
  return { enabled, env, kinds, ...(token.trim() && { token: token.trim() }) }
}

const environments = [
  { value: 'sandbox', text: 'fbr.sandbox' },
  { value: 'production', text: 'fbr.production' },
] as const

const kindLabel = (kind: FbrKind) =>
  kind === 'device' ? 'fbr.kind.devices' : buildTextKey('fbr.kind.', kind)

function FbrForm({ savedSettings }: { savedSettings: FbrSettings }) {
  const { pick } = useUiLanguage()
  const saveSettings = useShopMutation('PUT', () => '/api/v1/fbr/settings')
  const form = useCardForm(settingsToFields(savedSettings), async (changes) => {
    // Load the settings again before saving. If somebody else has switched the shop from the test mode to live, the old values
    // would switch it back.
    const latestSettings = await apiGet('/api/v1/fbr/settings')
    await saveSettings.mutateAsync(fieldsToRequest({ ...settingsToFields(latestSettings), ...changes }))
  })
  const { field } = form
  return (
    <CardFields form={form} testid="save-fbr">
      <OnOffField text="fbr.enabled" hint="fbr.enabledHint" help="fbr.enabled" {...field('enabled')} />
      <SegmentedChoice label="fbr.env" help="fbr.env" options={environments} {...field('env')} />
      <TextField
        type="password"
        dir="ltr"
        // `off` would not stop the browser from filling in the owner's password.
        autoComplete="new-password"
        data-testid="fbr-token"
        label="fbr.token"
        help="fbr.token"
        placeholder={savedSettings.token_set ? `••••••••  ${pick('fbr.tokenSaved')}` : undefined}
        {...field('token')}
      />
      {fbrKinds.map((kind) => (
        <div
          key={kind}
          role="group"
          aria-label={pick(kindLabel(kind))}
          className="space-y-3 rounded-control border border-line p-3"
        >
          <TextField
            dir="ltr"
            label={kindLabel(kind)}
            help="fbr.saleType"
            maxLength={200}
            {...field(`${kind}_type`)}
          />
          <TextField
            dir="ltr"
            inputMode="decimal"
            label="fbr.hs"
            help="fbr.hs"
            maxLength={20}
            {...field(`${kind}_code`)}
          />
        </div>
      ))}
    </CardFields>
  )
}

function FbrTest({ hasToken }: { hasToken: boolean }) {
  const { pick } = useUiLanguage()
  const testConnection = useMutation({ mutationFn: () => apiPost('/api/v1/fbr/test', {}) })
  const result = testConnection.data
  return (
    <>
      <WithHelp help="fbr.test">
        <Button
          type="button"
          full
          variant="ghost"
          size="md"
          text="fbr.test"
          disabled={!hasToken}
          loading={testConnection.isPending}
          onClick={() => testConnection.mutate()}
        />
      </WithHelp>
      <ErrorNote error={testConnection.error} />
      {result &&
        (result.ok ? (
          <Alert kind="success" text="fbr.testOk" />
        ) : (
          <Alert text={{ en: `${pick('fbr.testBad')}: ${pick(translateAuthorityReason(result.error))}` }} />
        ))}
    </>
  )
}
