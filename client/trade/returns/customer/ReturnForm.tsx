import { Pencil } from 'lucide-react'
import { useState } from 'react'
import { minCorrectionReasonLength } from '../../../../contract/reasons.ts'
import type { SaleReturnRequest, SavedReturn } from '../../../../contract/trade/returns.ts'
import type { Sale } from '../../../../contract/trade/sales.ts'
import { returnReasons } from '../../../../contract/trade/values.ts'
import { useEntry } from '../../../foundation/connection/entries.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import {
  findDefaultAccount,
  useCashAccountsQuery,
  usePartyQuery,
} from '../../../foundation/connection/reads.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { isPreviewStale, useUncachedQuery } from '../../../foundation/corrections/index.ts'
import { formatWhole } from '../../../foundation/format/index.ts'
import {
  Badge,
  BottomBar,
  BottomSheet,
  Button,
  CardList,
  ChoiceChips,
  Column,
  Columns,
  clickMainButton,
  ErrorNote,
  Facts,
  KeyValueRow,
  LoadState,
  Notice,
  onEnter,
  Section,
  Text,
  TextField,
  toggleValue,
} from '../../../foundation/kit/index.ts'
import { withValues } from '../../../foundation/text/translator.ts'
import { PartyPicker } from '../../../parties/PartyPicker.tsx'
import { PartyNameWithDetails } from '../../../parties/partyFacts.tsx'
import { VoidedNotice } from '../../bills/VoidedNotice.tsx'
import { ScrollableLines } from '../../ScrollableLines.tsx'
import { ConfirmReturnPreview, ReturnReasonChips, SelectableLine } from '../pieces.tsx'
import { addToSelection, MissedScanNote, SelectAllLines, useLineScans } from '../scannedLines.tsx'
import { type CalculatedReturn, calculateReturn, type DraftProps, returnRequest, withTicks } from './draft.ts'
import { MoneyFields } from './MoneyFields.tsx'
import type { DoneReturn } from './ReturnDone.tsx'

interface Props extends DraftProps {
  /** The id of a deleted return that the user is entering again. */
  standsFor: string | null
  /** Called if the bill was edited in the meantime, with the bill that has replaced it. */
  onReplaced: (bill: string) => void
  onSaved: (made: DoneReturn) => void
}

/** Chooses the returned goods and what happens with the money. */
export function ReturnForm(props: Props) {
  const { data: sale, error, refetch } = useShopQuery(`/api/v1/sales/${props.draft.billId}`)
  if (!sale) return <LoadState error={error} retry={refetch} />
  // The customer may still have the receipt of a deleted bill, but gets no money for it.
  if (sale.status === 'void') {
    const void_reason = [sale.no, sale.void_reason].filter(Boolean).join(' · ')
    return <VoidedNotice bill={{ ...sale, void_reason }} onOpen={props.onReplaced} />
  }
  return <Fields {...props} sale={sale} />
}

function Fields({ sale, standsFor, onSaved, ...form }: Props & { sale: Sale }) {
  const { draft, set } = form
  const { correcting } = draft
  const accounts = useCashAccountsQuery()
  const broughtBefore = usePartyQuery(
    correcting?.document_id === sale.id && !sale.party_id ? correcting.party_id : null,
  )
  const buyer = usePartyQuery(sale.party_id).data
  const bringer = draft.party === undefined ? broughtBefore.data : draft.party
  const back = calculateReturn(draft, sale, findDefaultAccount(accounts.data)?.id)
  const partyId = sale.party_id ?? bringer?.id
  const missing =
    correcting && draft.correction.trim().length < minCorrectionReasonLength
      ? 'ret.fix.why'
      : !back.lines.length
        ? 'counter.whatBack'
        : !partyId
          ? 'counter.whoReturned'
          : undefined

  // The request whose preview is open. It must not change while it is being saved.
  const [checking, setChecking] = useState<SaleReturnRequest>()
  const saving = useSave(form, checking)
  // The lines that are selected before the user selects any himself: the phone that he scanned to find the bill.
  const untouched = draft.unitId ? back.lines.map(({ id }) => id) : null
  const scans = useLineScans(
    sale.lines.filter(back.isOpen),
    (id) => set((last) => withTicks(addToSelection(last.ticked ?? untouched, id))),
    { isLocked: Boolean(checking) },
  )
  function check() {
    saving.write.reset()
    setChecking({
      ...returnRequest(draft, back),
      ...(!sale.party_id && { party_id: partyId }),
      ...(standsFor && !correcting && { replaces_id: standsFor }),
    })
  }
  const save = async (token?: string) =>
    onSaved({
      saved: await saving.save(token),
      corrected: correcting,
      partyId,
      unitId: back.unitId,
      hasFault: draft.reasonCode === 'fault',
      isFaulty:
        saving.preview.data?.devices?.find((unit) => unit.device_id === back.unitId)?.after === 'faulty',
    })
  const close = () => saving.write.isPending || setChecking(undefined)

  return (
    <Columns>
      <Column>
        {correcting && <CorrectionBox {...form} no={correcting.no} />}
        <Lines {...form} back={back} missed={scans.missed} />
        {sale.party_id ? (
          <div className="card px-4 py-2">
            <KeyValueRow
              k="party.customer"
              v={buyer ? <PartyNameWithDetails party={buyer} /> : sale.party_name}
            />
          </div>
        ) : (
          <PartyPicker
            kind="customer"
            label="counter.whoReturned"
            value={bringer}
            onChange={(party) => set({ party })}
          />
        )}
      </Column>
      <Column>
        {accounts.data ? (
          back.money.value > 0 && <MoneyFields {...form} back={back} accounts={accounts.data} />
        ) : (
          <LoadState error={accounts.error} retry={accounts.refetch} />
        )}
        <ReturnReasonChips
          label="ret.whyTitle"
          help="ret.why"
          codes={returnReasons.sale}
          value={draft.reasonCode}
          ofUnits={!back.lines.length || Boolean(back.unitId)}
          onChange={(reasonCode) => set({ reasonCode })}
        />
        <TextField
          label="counter.reasonOpt"
          help="sale.returnReason"
          maxLength={300}
          value={draft.reason}
          onChange={(reason) => set({ reason })}
          onKeyDown={onEnter(clickMainButton)}
        />
        {back.unitId && (
          <ChoiceChips
            label="ret.cond.title"
            options={(['ok', 'damaged'] as const).map((value) => ({
              value,
              text: `ret.cond.${value}` as const,
            }))}
            value={draft.condition}
            onChange={(condition) => set({ condition })}
          />
        )}
        <BottomBar>
          <div className="w-full space-y-2">
            {!checking && !isPreviewStale(saving.write.error) && <ErrorNote error={saving.write.error} />}
            <Button
              full
              data-main
              text="counter.returnBtn"
              missing={missing}
              disabled={!back.source}
              loading={scans.isLooking}
              onClick={check}
            />
          </div>
        </BottomBar>
      </Column>
      <BottomSheet open={Boolean(checking)} onClose={close} title="ret.cf.title">
        <ConfirmReturnPreview {...saving} save={save} onBack={close} />
      </BottomSheet>
    </Columns>
  )
}

/** Previews and saves a new return or a correction. Only the URL differs. */
function useSave({ draft }: DraftProps, sale: SaleReturnRequest | undefined) {
  const entry = useEntry()
  const old = draft.correcting?.id
  const reason = draft.correction.trim()
  const create = useShopMutation('POST', () => '/api/v1/returns/sale', { entry, hasReceipt: true })
  const replace = useShopMutation('POST', () => `/api/v1/returns/${old}/replace`, { entry, hasReceipt: true })
  const ofNew = useUncachedQuery({
    method: 'POST',
    url: sale && !old ? '/api/v1/returns/sale/preview' : null,
    body: sale,
  })
  const ofCorrection = useUncachedQuery({
    method: 'POST',
    url: sale && old ? `/api/v1/returns/${old}/replace/preview` : null,
    body: sale && { reason, sale },
  })
  return {
    preview: old ? ofCorrection : ofNew,
    write: old ? replace : create,
    save: (preview_token?: string): Promise<SavedReturn> =>
      old
        ? replace.mutateAsync({ reason, preview_token, sale: sale! })
        : create.mutateAsync({ ...sale!, preview_token }),
  }
}

function CorrectionBox({ draft, set, no }: DraftProps & { no: string }) {
  return (
    <Notice icon={<Pencil size={18} />} title={withValues('ret.fix.title', { no })}>
      <Text text="ret.fix.hint" size="sm" tone="inherit" />
      <TextField
        label="ret.fix.why"
        minLength={minCorrectionReasonLength}
        maxLength={300}
        value={draft.correction}
        onChange={(correction) => set({ correction })}
      />
    </Notice>
  )
}

interface LinesProps extends DraftProps {
  back: CalculatedReturn
  missed: ReturnType<typeof useLineScans>['missed']
}

function Lines({ set, back, missed }: LinesProps) {
  const { sale, lines, isOpen } = back
  const ticked = lines.map((line) => line.id)
  const open = sale.lines.filter(isOpen)
  const choose = (ids: string[]) => set(withTicks(ids))
  return (
    <Section
      title="counter.whatBack"
      help="sale.returnLines"
      right={<SelectAllLines lines={open} ticked={ticked} onChange={choose} />}
    >
      <MissedScanNote missed={missed} />
      <ScrollableLines>
        <CardList>
          {sale.lines.map((line) => (
            <SelectableLine
              key={line.id}
              title={line.device_label ?? line.description}
              sub={
                <Facts>
                  <span className="number">{line.imei1 ?? `× ${line.qty}`}</span>
                  <span className="number whitespace-nowrap">{sale.no}</span>
                </Facts>
              }
              right={
                isOpen(line) ? (
                  <span className="number font-bold">{formatWhole(line.net_total)}</span>
                ) : (
                  <Badge text="counter.returned" />
                )
              }
              ticked={ticked.includes(line.id)}
              onToggle={isOpen(line) ? () => choose(toggleValue(ticked, line.id)) : undefined}
            />
          ))}
        </CardList>
      </ScrollableLines>
    </Section>
  )
}
