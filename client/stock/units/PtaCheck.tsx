import { Check, Copy, Globe, MessageSquare, ShieldCheck } from 'lucide-react'
import { useState } from 'react'
import { type PtaCheckResult, ptaCheckResults } from '../../../contract/stock/values.ts'
import { copyText } from '../../foundation/clipboard.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  BottomSheet,
  Button,
  ButtonLink,
  ChipButton,
  ErrorNote,
  Section,
  Text,
} from '../../foundation/kit/index.ts'

/** The PTA's website, which shows whether an IMEI is registered. It can be changed when the client is built. */
const regulatorCheckSite: string = import.meta.env.VITE_REGULATOR_CHECK_SITE || 'https://dirbs.pta.gov.pk/'
/** Returns a link that opens an SMS to the PTA. The PTA answers whether the IMEI is registered. */
export const registrationSmsLink = (imei: string) => `sms:8484?body=${encodeURIComponent(imei)}`

export const PtaCheckButton = ({ onClick, size = 'md' }: { onClick: () => void; size?: 'md' | 'sm' }) => (
  <ChipButton
    icon={<ShieldCheck size={size === 'md' ? 18 : 16} />}
    text="ptachk.button"
    tone={`shrink-0 border-line bg-surface text-emerald-deep ${size === 'sm' ? 'min-h-9! px-2.5!' : ''}`}
    onClick={onClick}
  />
)

interface Props {
  imei: string
  open: boolean
  onClose: () => void
  /** The unit with which the result is saved. Without an id, the result is only passed to `onResult`. */
  deviceId?: string
  onSaved?: () => void
  onResult?: (result: PtaCheckResult) => void
}

/** Lets the salesman ask the PTA about an IMEI, on its website or by SMS, and enter the answer. */
export const PtaCheckSheet = ({ open, ...stepsProps }: Props) => (
  <BottomSheet open={open} onClose={stepsProps.onClose} title="ptachk.title">
    <PtaCheckSteps {...stepsProps} />
  </BottomSheet>
)

const resultClasses = {
  pta_approved: 'border-emerald-deep! text-emerald-deep!',
  non_pta: 'border-gold! text-gold!',
  blocked: 'border-payable! text-payable!',
}

function PtaCheckSteps({ imei, deviceId, onClose, onSaved, onResult }: Omit<Props, 'open'>) {
  const [isCopied, setCopied] = useState(false)
  // How the user has asked the PTA: `dirbs` is its website.
  const [via, setVia] = useState<'dirbs' | 'sms'>('dirbs')
  const saveMutation = useShopMutation('POST', () => `/api/v1/devices/${deviceId}/pta-check`)
  const copyImei = async () => setCopied(await copyText(imei))

  function handleResult(result: PtaCheckResult) {
    const finish = () => {
      if (deviceId) onSaved?.()
      else onResult?.(result)
      onClose()
    }
    if (deviceId) saveMutation.mutate({ result, via }, { onSuccess: finish })
    else finish()
  }

  return (
    <div className="space-y-4">
      <div className="flex items-center justify-between gap-2 rounded-control bg-ground px-3 py-2">
        <span dir="ltr" className="number text-xl font-extrabold select-all">
          {imei}
        </span>
        <ChipButton
          icon={isCopied ? <Check size={16} /> : <Copy size={16} />}
          text={isCopied ? 'ptachk.copied' : 'ptachk.copy'}
          onClick={copyImei}
        />
      </div>
      <Section title="ptachk.step1" help="ptachk.how">
        <div className="grid grid-cols-2 gap-2">
          <ButtonLink
            size="md"
            icon={<Globe className="shrink-0" />}
            text="ptachk.website"
            href={regulatorCheckSite}
            onClick={() => {
              setVia('dirbs')
              void copyImei()
            }}
          />
          <ButtonLink
            size="md"
            variant="secondary"
            icon={<MessageSquare className="shrink-0" />}
            text="ptachk.sms"
            href={registrationSmsLink(imei)}
            onClick={() => setVia('sms')}
          />
        </div>
        <Text text="ptachk.websiteHint" size="sm" tone="muted" />
      </Section>
      <Section title="ptachk.step2">
        <div className="grid grid-cols-3 gap-2">
          {ptaCheckResults.map((result) => (
            <Button
              key={result}
              type="button"
              variant="secondary"
              size="md"
              text={`ptachk.r.${result}`}
              className={`border-2! px-1! ${resultClasses[result]}`}
              loading={saveMutation.isPending && saveMutation.variables.result === result}
              disabled={saveMutation.isPending}
              onClick={() => handleResult(result)}
            />
          ))}
        </div>
      </Section>
      <ErrorNote error={saveMutation.error} />
    </div>
  )
}
