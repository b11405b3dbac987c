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
  DotSeparated,
  ErrorNote,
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
import { VoidedNotice } from '../../bills/VoidedNotice.tsx'
import { ScrollableLines } from '../../ScrollableLines.tsx'
import { ConfirmReturnPreview } from '../ConfirmReturnPreview.tsx'
import { ReturnReasonChips } from '../returnReasons.tsx'
import { SelectableLine } from '../SelectableLine.tsx'
import { addToSelection, MissedScanNote, useLineScans } from '../scannedLines.tsx'
import {
  type CalculatedReturn,
  calculateReturn,
  type DraftProps,
  fieldsForSelection,
  toReturnRequest,
} from './draft.ts'
import { MoneyFields } from './MoneyFields.tsx'
import type { DoneReturn } from './ReturnDone.tsx'

interface Props extends DraftProps {
  /** The id of a deleted return that the user is entering again. */
  replacedId: string | null
  /** Called if the bill was edited in the meantime, with the bill that has replaced it. */
  onReplaced: (billId: string) => void
  onSaved: (doneReturn: DoneReturn) => void
}

/** Chooses the returned goods and what happens with the money. */
export function ReturnForm(props: Props) {
  const { data: sale, error, refetch } = useShopQuery(`/api/v1/sales/${props.draft.billId}`)
  if (!sale) return <LoadState error={error} retry={refetch} />
  // The customer may still have the receipt of a deleted bill, but gets no money for it.
  if (sale.status === 'void')
    return (
      <VoidedNotice replacement={sale.replaced_by} onOpen={props.onReplaced}>
        <bdi className="block">{[sale.no, sale.void_reason].filter(Boolean).join(' · ')}</bdi>
      </VoidedNotice>
    )
  return <ReturnFields {...props} sale={sale} />
}

function ReturnFields({ sale, replacedId, onSaved, ...draftProps }: Props & { sale: Sale }) {
  const { draft, changeDraft } = draftProps
  const { correctedReturn } = draft
  const accountsQuery = useCashAccountsQuery()
  const savedPartyQuery = usePartyQuery(
    correctedReturn?.document_id === sale.id && !sale.party_id ? correctedReturn.party_id : null,
  )
  const returningParty = draft.party === undefined ? savedPartyQuery.data : draft.party
  const calculation = calculateReturn(draft, sale, findDefaultAccount(accountsQuery.data)?.id)
  const partyId = sale.party_id ?? returningParty?.id
  const missingPart =
    correctedReturn && draft.correctionReason.trim().length < minCorrectionReasonLength
      ? 'ret.fix.why'
      : !calculation.lines.length
        ? 'counter.whatBack'
        : !partyId
          ? 'counter.whoReturned'
          : undefined

  // The request whose preview is open. It must not change while it is being saved.
  const [previewedRequest, setPreviewedRequest] = useState<SaleReturnRequest>()
  const saveState = useSaveReturn(draftProps, previewedRequest)
  // The lines that are selected before the user selects any himself: the phone that he scanned to find the bill.
  const initialIds = draft.unitId ? calculation.lines.map(({ id }) => id) : null
  const lineScans = useLineScans(
    sale.lines.filter(calculation.isReturnable),
    (id) =>
      changeDraft((latestDraft) =>
        fieldsForSelection(addToSelection(latestDraft.selectedIds ?? initialIds, id)),
      ),
    { isLocked: Boolean(previewedRequest) },
  )
  function openPreview() {
    saveState.saveMutation.reset()
    setPreviewedRequest({
      ...toReturnRequest(draft, calculation),
      ...(!sale.party_id && { party_id: partyId }),
      ...(replacedId && !correctedReturn && { replaces_id: replacedId }),
    })
  }
  const save = async (previewToken?: string) =>
    onSaved({
      savedReturn: await saveState.save(previewToken),
      correctedReturn,
      partyId,
      unitId: calculation.unitId,
      isReturnedForFault: draft.reasonCode === 'fault',
      isMarkedFaulty:
        saveState.preview.data?.devices?.find((unit) => unit.device_id === calculation.unitId)?.after ===
        'faulty',
    })
  const closePreview = () => saveState.saveMutation.isPending || setPreviewedRequest(undefined)

  return (
    <Columns>
      <Column>
        {correctedReturn && <CorrectionReason {...draftProps} no={correctedReturn.no} />}
        <ReturnLines {...draftProps} calculation={calculation} missedScan={lineScans.missed} />
        {sale.party_id ? (
          <div className="card px-4 py-2">
            <KeyValueRow k="party.customer" v={sale.party_name} />
          </div>
        ) : (
          <PartyPicker
            kind="customer"
            label="counter.whoReturned"
            value={returningParty}
            onChange={(party) => changeDraft({ party })}
          />
        )}
      </Column>
      <Column>
        {accountsQuery.data ? (
          calculation.money.value > 0 && (
            <MoneyFields {...draftProps} calculation={calculation} accounts={accountsQuery.data} />
          )
        ) : (
          <LoadState error={accountsQuery.error} retry={accountsQuery.refetch} />
        )}
        <ReturnReasonChips
          label="ret.whyTitle"
          help="ret.why"
          codes={returnReasons.sale}
          value={draft.reasonCode}
          onChange={(reasonCode) => changeDraft({ reasonCode })}
        />
        <TextField
          label="counter.reasonOpt"
          help="sale.returnReason"
          maxLength={300}
          value={draft.reason}
          onChange={(reason) => changeDraft({ reason })}
          onKeyDown={onEnter(clickMainButton)}
        />
        {calculation.unitId && (
          <ChoiceChips
            label="ret.cond.title"
            options={(['ok', 'damaged'] as const).map((value) => ({
              value,
              text: `ret.cond.${value}` as const,
            }))}
            value={draft.condition}
            onChange={(condition) => changeDraft({ condition })}
          />
        )}
        <BottomBar>
          <div className="w-full space-y-2">
            {!previewedRequest && !isPreviewStale(saveState.saveMutation.error) && (
              <ErrorNote error={saveState.saveMutation.error} />
            )}
            <Button
              full
              data-main
              text="counter.returnBtn"
              missingField={missingPart}
              disabled={!calculation.source}
              loading={lineScans.isLookingUp}
              onClick={openPreview}
            />
          </div>
        </BottomBar>
      </Column>
      <BottomSheet open={Boolean(previewedRequest)} onClose={closePreview} title="ret.cf.title">
        <ConfirmReturnPreview {...saveState} save={save} onBack={closePreview} />
      </BottomSheet>
    </Columns>
  )
}

/** Previews and saves a new return or a correction. Only the URL differs. */
function useSaveReturn({ draft }: DraftProps, request: SaleReturnRequest | undefined) {
  const entry = useEntry()
  const correctedId = draft.correctedReturn?.id
  const reason = draft.correctionReason.trim()
  const createMutation = useShopMutation('POST', () => '/api/v1/returns/sale', { entry, hasReceipt: true })
  const replaceMutation = useShopMutation('POST', () => `/api/v1/returns/${correctedId}/replace`, {
    entry,
    hasReceipt: true,
  })
  const newReturnPreview = useUncachedQuery({
    method: 'POST',
    url: request && !correctedId ? '/api/v1/returns/sale/preview' : null,
    body: request,
  })
  const correctionPreview = useUncachedQuery({
    method: 'POST',
    url: request && correctedId ? `/api/v1/returns/${correctedId}/replace/preview` : null,
    body: request && { reason, sale: request },
  })
  return {
    preview: correctedId ? correctionPreview : newReturnPreview,
    saveMutation: correctedId ? replaceMutation : createMutation,
    save: (preview_token?: string): Promise<SavedReturn> =>
      correctedId
        ? replaceMutation.mutateAsync({ reason, preview_token, sale: request! })
        : createMutation.mutateAsync({ ...request!, preview_token }),
  }
}

function CorrectionReason({ draft, changeDraft, no }: DraftProps & { no: string }) {
  return (
    <Notice icon={<Pencil size={18} />} title={withValues('ret.fix.title', { no })}>
      <Text text="ret.fix.hint" size="sm" tone="inherit" />
      <TextField
        label="ret.fix.why"
        minLength={minCorrectionReasonLength}
        maxLength={300}
        value={draft.correctionReason}
        onChange={(correctionReason) => changeDraft({ correctionReason })}
      />
    </Notice>
  )
}

interface ReturnLinesProps extends DraftProps {
  calculation: CalculatedReturn
  missedScan: ReturnType<typeof useLineScans>['missed']
}

function ReturnLines({ changeDraft, calculation, missedScan }: ReturnLinesProps) {
  const { sale, lines, isReturnable } = calculation
  const selectedIds = lines.map((line) => line.id)
  return (
    <Section title="counter.whatBack" help="sale.returnLines">
      <MissedScanNote missedScan={missedScan} />
      <ScrollableLines>
        <CardList>
          {sale.lines.map((line) => (
            <SelectableLine
              key={line.id}
              title={line.device_label ?? line.description}
              sub={
                <DotSeparated>
                  <span className="number">{line.imei1 ?? `× ${line.qty}`}</span>
                  <span className="number whitespace-nowrap">{sale.no}</span>
                </DotSeparated>
              }
              right={
                isReturnable(line) ? (
                  <span className="number font-bold">{formatWhole(line.net_total)}</span>
                ) : (
                  <Badge text="counter.returned" />
                )
              }
              isSelected={selectedIds.includes(line.id)}
              onToggle={
                isReturnable(line)
                  ? () => changeDraft(fieldsForSelection(toggleValue(selectedIds, line.id)))
                  : undefined
              }
            />
          ))}
        </CardList>
      </ScrollableLines>
    </Section>
  )
}
