import { Printer, Tag } from 'lucide-react'
import { useState } from 'react'
import { useParams } from 'react-router'
import type { RepairJob } from '../../../contract/repairs/jobs.ts'
import { repairStages, stageOf } from '../../../contract/repairs/values.ts'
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
  ErrorNote,
  Facts,
  LabelledSelect,
  ListRow,
  LoadPage,
  PageHeader,
  SaveButton,
  Section,
  Text,
  tints,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { LabPanel } from '../labs/LabPanel.tsx'
import { StatusLinkButton } from '../link/StatusLinkButton.tsx'
import {
  CallButton,
  FaultChips,
  faultOf,
  isChangeable,
  LtrText,
  PromisedDay,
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
  const { data: job, error, refetch } = useShopQuery(`/api/v1/repairs/${id}`)
  const mayManage = useIsOwnerOrManager()
  if (!job) return <LoadPage title="repair.title" error={error} retry={refetch} />
  return (
    // The `key` empties all fields when a scanned code leads from one repair to another.
    <div key={job.id} className="space-y-4">
      <PageHeader
        title={{ en: job.device_desc }}
        help="repair.job"
        right={
          <div className="flex items-center gap-1">
            <RepairStatusChip {...job} />
            {mayManage && isChangeable(job) && (
              <BillActions kind="repair" id={job.id} no={job.no} editTo={null} canDelete />
            )}
          </div>
        }
      />
      <Columns>
        <Column>
          <JobCard job={job} />
          {job.status !== 'cancelled' && <StageBar job={job} />}
          <NextSteps job={job}>
            <LabPanel job={job} />
          </NextSteps>
          <Technician job={job} />
          <BillCard job={job} />
        </Column>
        <Column>
          <Papers job={job} />
          <History log={job.status_log} />
        </Column>
      </Columns>
    </div>
  )
}

function JobCard({ job }: { job: RepairJob }) {
  const { pick, cls } = useUiLanguage()
  const { data: known } = useFaultCodesQuery()
  const cameWith = job.received_accessories.map((item) => pick(`repair.acc.${item}`))
  return (
    <div className={`space-y-3 rounded-card p-4 ${tints.repair} ${cls('sm')}`}>
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <Text text={job.party_name ? { en: job.party_name } : 'repair.ownStock'} size="lg" bold />
          <Facts>
            {job.party_known_by && <bdi>{job.party_known_by}</bdi>}
            <LtrText>{job.no}</LtrText>
            {job.imei && <LtrText>{job.imei}</LtrText>}
          </Facts>
        </div>
        {job.party_phone && <CallButton phone={job.party_phone} />}
      </div>
      <FaultChips faults={job.fault_codes.map((code) => faultOf(code, known))} typed={job.fault_text} />
      {cameWith.length > 0 && (
        <p>
          {pick('repair.received')}: {cameWith.join(' · ')}
        </p>
      )}
      {job.promised_at && stageOf(job.status) !== 'given' && (
        <p className="font-semibold">
          {pick('counter.whenReady')}: <PromisedDay {...job} />
        </p>
      )}
    </div>
  )
}

function StageBar({ job }: { job: RepairJob }) {
  const current = repairStages.indexOf(stageOf(job.status))
  return (
    <WithHelp help="repair.stages">
      <ol className="grid w-full grid-cols-4 gap-1.5">
        {repairStages.map((stage, at) => (
          <li key={stage} aria-current={at === current && 'step'} className="space-y-1">
            <span className={`block h-1.5 rounded-full ${at <= current ? 'bg-repair' : 'bg-line'}`} />
            <Text
              text={`counter.rStage.${stage}`}
              size="sm"
              align="center"
              bold={at === current}
              tone={at === current ? 'ink' : 'muted'}
            />
          </li>
        ))}
      </ol>
    </WithHelp>
  )
}

/** Chooses which technician of the shop does the repair. */
function Technician({ job }: { job: RepairJob }) {
  const stage = stageOf(job.status)
  const isHere = (stage === 'take' || stage === 'fix') && !job.at_lab
  const { data: technicians } = useShopQuery(isHere ? '/api/v1/repairs/technicians' : null)
  const change = useShopMutation('PATCH', () => `/api/v1/repairs/${job.id}`)
  if (!isHere || !technicians?.length) return null
  const { technician_id } = change.isPending ? change.variables : job
  return (
    <div className="space-y-2">
      <LabelledSelect
        label="rwho.tech"
        none="rwho.anyTech"
        options={technicians.map(({ id, name }) => ({ value: id, text: { en: name } }))}
        value={technician_id ?? ''}
        disabled={change.isPending}
        onChange={(chosen) => change.mutate({ technician_id: chosen || null })}
      />
      <ErrorNote error={change.error} />
    </div>
  )
}

function Papers({ job }: { job: RepairJob }) {
  const [isStickerOpen, setStickerOpen] = useState(false)
  const print = usePrinting()
  const slip = `/api/v1/repairs/${job.id}/job-sheet` as const
  return (
    <>
      <DocLanguageToggle path={slip} />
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
      {job.party_id && <StatusLinkButton job={job} />}
      <SaveButton
        write={print}
        variant="secondary"
        size="md"
        icon={<Printer size={18} />}
        text="counter.printSlip"
        onClick={() => print.start(slip)}
      />
      <SharePdfPanel path={slip} name={`repair-${job.no}`} title={job.no} picker={false} />
      <RepairStickerSheet ids={[job.id]} open={isStickerOpen} onClose={() => setStickerOpen(false)} />
    </>
  )
}

function History({ log }: { log: RepairJob['status_log'] }) {
  const { pick } = useUiLanguage()
  return (
    <Section title="stock.history" help="repair.history">
      <CardList>
        {[...log].reverse().map((entry, at) => (
          <ListRow
            key={at}
            whole
            title={pick(entry.unfixed ? 'counter.cantFix' : statusLabel(entry.to_status))}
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
