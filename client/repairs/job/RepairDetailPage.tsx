import { Printer, Tag } from 'lucide-react'
import { useState } from 'react'
import { useParams } from 'react-router'
import type { RepairJob } from '../../../contract/repairs/repairs.ts'
import { repairStage, repairStages } from '../../../contract/repairs/values.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { BillActions } from '../../foundation/corrections/index.ts'
import { DocLanguageToggle, SharePdfPanel, usePrinting } from '../../foundation/documents/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Button,
  CardList,
  Column,
  Columns,
  DotSeparated,
  ErrorNote,
  LabelledSelect,
  ListRow,
  LoadStatePage,
  PageHeader,
  SaveButton,
  Section,
  Text,
  tints,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { StatusLinkButton } from '../link/StatusLinkButton.tsx'
import {
  CallButton,
  FaultChips,
  findFaultNames,
  isChangeable,
  LtrText,
  RepairStatusChip,
  statusLabel,
  useFaultCodesQuery,
} from '../record.tsx'
import { BillCard } from './BillCard.tsx'
import { NextSteps } from './NextSteps.tsx'
import { RepairStickerSheet } from './RepairStickerSheet.tsx'

/** The page of one repair, from accepting the phone to giving it back. */
export function RepairDetailPage() {
  const { id = '' } = useParams()
  const { data: repair, error, refetch } = useShopQuery(`/api/v1/repairs/${id}`)
  const mayManage = useIsOwnerOrManager()
  if (!repair) return <LoadStatePage title="repair.title" error={error} retry={refetch} />
  return (
    // The `key` empties all fields when a scanned code leads from one repair to another.
    <div key={repair.id} className="space-y-4">
      <PageHeader
        title={{ en: repair.device_desc }}
        help="repair.job"
        right={
          <div className="flex items-center gap-1">
            <RepairStatusChip {...repair} />
            {mayManage && isChangeable(repair) && (
              <BillActions kind="repair" id={repair.id} no={repair.no} editTo={null} canDelete />
            )}
          </div>
        }
      />
      <Columns>
        <Column>
          <RepairCard repair={repair} />
          <StageBar repair={repair} />
          <NextSteps repair={repair} />
          <TechnicianChoice repair={repair} />
          <BillCard repair={repair} />
        </Column>
        <Column>
          <RepairPapers repair={repair} />
          <StatusHistory log={repair.status_log} />
        </Column>
      </Columns>
    </div>
  )
}

function RepairCard({ repair }: { repair: RepairJob }) {
  const { pick, cls } = useUiLanguage()
  const { data: faultCodes } = useFaultCodesQuery()
  const receivedItems = repair.received_accessories.map((item) => pick(`repair.acc.${item}`))
  return (
    <div className={`space-y-3 rounded-card p-4 ${tints.repair} ${cls('sm')}`}>
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <Text text={repair.party_name ? { en: repair.party_name } : 'repair.ownStock'} size="lg" bold />
          <DotSeparated>
            <LtrText>{repair.no}</LtrText>
            {repair.imei && <LtrText>{repair.imei}</LtrText>}
            {repair.party_phone_or_city && <bdi>{repair.party_phone_or_city}</bdi>}
          </DotSeparated>
        </div>
        {repair.party_phone && <CallButton phone={repair.party_phone} />}
      </div>
      <FaultChips
        faults={repair.fault_codes.map((code) => findFaultNames(code, faultCodes))}
        faultText={repair.fault_text}
      />
      {receivedItems.length > 0 && (
        <p>
          {pick('repair.received')}: {receivedItems.join(' · ')}
        </p>
      )}
      {repair.promised_at && repairStage(repair.status) !== 'given' && (
        <p className="font-semibold">
          {pick('counter.whenReady')}: <LtrText>{formatDate(repair.promised_at)}</LtrText>
        </p>
      )}
    </div>
  )
}

function StageBar({ repair }: { repair: RepairJob }) {
  const currentIndex = repairStages.indexOf(repairStage(repair.status))
  return (
    <WithHelp help="repair.stages">
      <ol className="grid w-full grid-cols-4 gap-1.5">
        {repairStages.map((stage, index) => (
          <li key={stage} aria-current={index === currentIndex && 'step'} className="space-y-1">
            <span className={`block h-1.5 rounded-full ${index <= currentIndex ? 'bg-repair' : 'bg-line'}`} />
            <Text
              text={`counter.rStage.${stage}`}
              size="sm"
              align="center"
              bold={index === currentIndex}
              tone={index === currentIndex ? 'ink' : 'muted'}
            />
          </li>
        ))}
      </ol>
    </WithHelp>
  )
}

/** Chooses which technician of the shop does the repair. */
function TechnicianChoice({ repair }: { repair: RepairJob }) {
  const stage = repairStage(repair.status)
  const canBeAssigned = (stage === 'take' || stage === 'fix') && !repair.at_lab
  const { data: technicians } = useShopQuery(canBeAssigned ? '/api/v1/repairs/technicians' : null)
  const assignMutation = useShopMutation('PATCH', () => `/api/v1/repairs/${repair.id}`)
  if (!canBeAssigned || !technicians?.length) return null
  const { technician_id } = assignMutation.isPending ? assignMutation.variables : repair
  return (
    <div className="space-y-2">
      <LabelledSelect
        label="rwho.tech"
        emptyChoiceText="rwho.anyTech"
        options={technicians.map(({ id, name }) => ({ value: id, text: { en: name } }))}
        value={technician_id ?? ''}
        disabled={assignMutation.isPending}
        onChange={(chosenId) => assignMutation.mutate({ technician_id: chosenId || null })}
      />
      <ErrorNote error={assignMutation.error} />
    </div>
  )
}

function RepairPapers({ repair }: { repair: RepairJob }) {
  const [isStickerOpen, setStickerOpen] = useState(false)
  const print = usePrinting()
  const slipPath = `/api/v1/repairs/${repair.id}/job-sheet` as const
  return (
    <>
      <DocLanguageToggle path={slipPath} />
      <WithHelp help="rlab.sticker">
        <Button
          type="button"
          full
          variant="secondary"
          size="md"
          icon={<Tag size={18} />}
          text="rlab.printSticker"
          onClick={() => setStickerOpen(true)}
        />
      </WithHelp>
      {repair.party_id && <StatusLinkButton repair={repair} />}
      <SaveButton
        mutation={print}
        variant="secondary"
        size="md"
        icon={<Printer size={18} />}
        text="counter.printSlip"
        onClick={() => print.start(slipPath)}
      />
      <SharePdfPanel path={slipPath} name={`repair-${repair.no}`} title={repair.no} picker={false} />
      <RepairStickerSheet ids={[repair.id]} open={isStickerOpen} onClose={() => setStickerOpen(false)} />
    </>
  )
}

function StatusHistory({ log }: { log: RepairJob['status_log'] }) {
  const { pick } = useUiLanguage()
  return (
    <Section title="stock.history" help="repair.history">
      <CardList>
        {[...log].reverse().map((entry, index) => (
          <ListRow
            key={index}
            wrap
            title={pick(statusLabel(entry.to_status))}
            sub={entry.note}
            right={
              <span className="flex flex-col items-end text-xs text-muted">
                <LtrText>{formatDate(entry.at)}</LtrText>
                <bdi>{entry.user_name}</bdi>
              </span>
            }
          />
        ))}
      </CardList>
    </Section>
  )
}
