import { useMutation } from '@tanstack/react-query'
import { Landmark } from 'lucide-react'
import { useState } from 'react'
import type { FbrSettings } from '../../../contract/trade/tax-authority.ts'
import { type FbrKind, fbrKinds } from '../../../contract/trade/values.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  Alert,
  Button,
  Card,
  ErrorNote,
  Form,
  LoadState,
  OnOff,
  SaveButton,
  SegmentedChoice,
  TextField,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { keyOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { FbrSubmissions } from './FbrSubmissions.tsx'
import { GuideLink } from './pieces.tsx'

/** Digital invoicing with the tax authority. The server does all the talking; the token never comes back from it. */
export function FbrSettingsCard() {
  const {
    data: saved,
    error,
    refetch,
  } = useShopQuery(['fbr-settings'], '/api/v1/fbr/settings', { staleTime: 0 })
  if (!saved && !error) return null
  return (
    <Card title="fbr.title" hint="fbr.hint" help="fbr.what" icon={<Landmark size={22} />}>
      <GuideLink to="/fbr-guide" text="fguide.open" hint="fguide.openHint" testid="fbr-guide-open" />
      {saved ? (
        <>
          {!saved.ntn && <Alert kind="info" text="fbr.needNtn" />}
          <FbrForm saved={saved} />
          <FbrTest ready={saved.token_set} />
          <FbrSubmissions />
        </>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </Card>
  )
}

type Changes = Partial<
  Pick<FbrSettings, 'enabled' | 'env'> & Record<'token' | `${FbrKind} ${'sale_type' | 'hs_code'}`, string>
>

const environments = [
  { value: 'sandbox', text: 'fbr.sandbox' },
  { value: 'production', text: 'fbr.production' },
] as const

function FbrForm({ saved }: { saved: FbrSettings }) {
  const { pick } = useUiLanguage()
  // Only what was touched: everything else follows the newest answer, and no answer undoes what was typed.
  const [changes, setChanges] = useState<Changes>({})
  const write = useShopMutation('PUT', () => '/api/v1/fbr/settings')
  const change = (more: Changes) => setChanges({ ...changes, ...more })
  const { enabled = saved.enabled, env = saved.env, token = '' } = changes
  const textsOf = (kind: FbrKind) => ({
    sale_type: changes[`${kind} sale_type`] ?? saved.kinds[kind].sale_type,
    hs_code: changes[`${kind} hs_code`] ?? saved.kinds[kind].hs_code,
  })
  const kinds = { phone: textsOf('phone'), device: textsOf('device'), item: textsOf('item') }
  const save = () =>
    write.mutate(
      { enabled, env, kinds, ...(token.trim() && { token: token.trim() }) },
      { onSuccess: () => setChanges((now) => (now === changes ? {} : now)) },
    )
  return (
    <Form focus={false} onSubmit={save}>
      <OnOff
        text="fbr.enabled"
        hint="fbr.enabledHint"
        help="fbr.enabled"
        value={enabled}
        onChange={(enabled) => change({ enabled })}
      />
      <SegmentedChoice
        label="fbr.env"
        help="fbr.env"
        options={environments}
        value={env}
        onChange={(env) => change({ env })}
      />
      <TextField
        type="password"
        dir="ltr"
        // "off" would not keep a browser from filling in the owner's password.
        autoComplete="new-password"
        data-testid="fbr-token"
        label="fbr.token"
        help="fbr.token"
        placeholder={saved.token_set ? `••••••••  ${pick('fbr.tokenSaved')}` : undefined}
        value={token}
        onChange={(token) => change({ token })}
      />
      {fbrKinds.map((kind) => (
        <div key={kind} className="space-y-3 rounded-control border border-line p-3">
          <TextField
            dir="ltr"
            label={keyOf('fbr.kind.', kind)}
            help="fbr.saleType"
            maxLength={200}
            value={kinds[kind].sale_type}
            onChange={(text) => change({ [`${kind} sale_type`]: text })}
          />
          <TextField
            dir="ltr"
            inputMode="decimal"
            label="fbr.hs"
            help="fbr.hs"
            maxLength={20}
            value={kinds[kind].hs_code}
            onChange={(text) => change({ [`${kind} hs_code`]: text })}
          />
        </div>
      ))}
      <SaveButton
        write={write}
        variant="secondary"
        text={write.isSuccess && !Object.keys(changes).length ? 'settings.saved' : 'common.save'}
      />
    </Form>
  )
}

function FbrTest({ ready }: { ready: boolean }) {
  const { pick } = useUiLanguage()
  const test = useMutation({ mutationFn: () => apiPost('/api/v1/fbr/test', {}) })
  const result = test.data
  return (
    <>
      <WithHelp help="fbr.test">
        <Button
          type="button"
          full
          variant="ghost"
          size="md"
          text="fbr.test"
          disabled={!ready}
          loading={test.isPending}
          onClick={() => test.mutate()}
        />
      </WithHelp>
      <ErrorNote error={test.error} />
      {result &&
        (result.ok ? (
          <Alert kind="success" text="fbr.testOk" />
        ) : (
          <Alert text={{ en: `${pick('fbr.testBad')}: ${result.error}` }} />
        ))}
    </>
  )
}
