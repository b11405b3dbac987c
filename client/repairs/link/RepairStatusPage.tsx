import { Check, CircleCheck, Phone, Wrench } from 'lucide-react'
import type { PublicRepairStatus } from '../../../contract/repairs/repairs.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { formatDate, formatSigned, withCurrency } from '../../foundation/format/index.ts'
import { KeyValueRow, Text, tints } from '../../foundation/kit/index.ts'
import { PublicLinkPage } from '../../foundation/PublicLinkPage.tsx'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { FaultChips, LtrText, statusLabel } from '../record.tsx'

const readRepairStatus = (token: string) =>
  apiRequest('GET', `/api/v1/public/repair/${token}`, undefined, { auth: false })

/** The public page that shows a customer how far his repair is and what he still has to pay. */
export const RepairStatusPage = () => (
  <PublicLinkPage loadAnswer={readRepairStatus} title="rstatus.title" notFoundText="rstatus.gone">
    {(repair) => <RepairProgress repair={repair} />}
  </PublicLinkPage>
)

function RepairProgress({ repair }: { repair: PublicRepairStatus }) {
  const { pick, cls } = useUiLanguage()
  const { shop, status, device, imei_last4, closed, promised_at, warranty_days } = repair
  const isDone = status === 'repaired' || status === 'delivered'
  const renderAmount = (amount: number) => <LtrText>{withCurrency(formatSigned(amount))}</LtrText>
  return (
    <>
      <div
        data-testid="repair-status"
        className={`flex flex-col items-center gap-1.5 rounded-card p-5 text-center ${tints[isDone ? 'ok' : 'repair']}`}
      >
        {isDone ? <CircleCheck size={36} /> : <Wrench size={36} />}
        <Text text={statusLabel(status)} size="xl" tone="inherit" align="center" bold />
        <bdi className="font-semibold">{imei_last4 ? `${device} · ••••${imei_last4}` : device}</bdi>
        <LtrText>{repair.no}</LtrText>
        {repair.at_workshop && !closed && (
          <Text text="rstatus.atWorkshop" tone="inherit" align="center" bold />
        )}
      </div>
      <ol className="card space-y-3 p-4">
        {repair.steps.map(({ status, at }, index) => (
          <li key={status} className="flex items-center gap-3 text-sm text-muted">
            <span
              className={`number grid size-8 shrink-0 place-items-center rounded-full ${at ? tints.ok : 'border border-line'}`}
            >
              {at ? <Check size={18} /> : index + 1}
            </span>
            <Text
              text={statusLabel(status)}
              bold={Boolean(at)}
              tone={at ? 'ink' : 'muted'}
              className="flex-1"
            />
            {at && <LtrText>{formatDate(at)}</LtrText>}
          </li>
        ))}
      </ol>
      <div className="card space-y-1 p-4">
        <FaultChips faults={repair.faults} faultText={repair.fault_text} />
        {promised_at && !closed && (
          <KeyValueRow k="rstatus.promised" v={<LtrText>{formatDate(promised_at)}</LtrText>} />
        )}
        <KeyValueRow k={repair.final ? 'rstatus.bill' : 'rstatus.estimate'} v={renderAmount(repair.bill)} />
        <KeyValueRow k="rstatus.paid" v={renderAmount(repair.paid)} />
        {repair.left > 0 && (
          <KeyValueRow k="rstatus.left" v={<b className="text-xl">{renderAmount(repair.left)}</b>} />
        )}
        {status === 'delivered' && Boolean(warranty_days) && (
          <Text text={withValues('rstatus.warranty', { n: warranty_days! })} tone="emerald-deep" bold />
        )}
      </div>
      {shop.phone && (
        <a
          href={`tel:${shop.phone}`}
          className={`flex min-h-14 items-center justify-center gap-2 rounded-control bg-ink px-4 font-semibold text-white ${cls('lg')}`}
        >
          <Phone size={20} />
          {pick('rstatus.call')} <LtrText>{shop.phone}</LtrText>
        </a>
      )}
      <Text text="rstatus.footer" size="sm" align="center" tone="muted" />
    </>
  )
}
