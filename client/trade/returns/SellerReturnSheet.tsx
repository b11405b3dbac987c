import { useState } from 'react'
import type { Purchase, PurchaseLine } from '../../../contract/trade/purchases.ts'
import type { PurchaseReturnRequest } from '../../../contract/trade/returns.ts'
import { dealerKinds } from '../../../contract/trade/values.ts'
import { useIsMounted } from '../../foundation/connection/entries.ts'
import { findDefaultAccount, useCashAccountsQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { useUncachedQuery } from '../../foundation/corrections/index.ts'
import { formatMoney, formatWhole } from '../../foundation/format/index.ts'
import {
  AmountField,
  Badge,
  BottomBar,
  BottomSheet,
  Button,
  CardList,
  ChipButton,
  ChoiceChips,
  Form,
  KeyValueRow,
  LoadState,
  MoneyAmount,
  Notice,
  Text,
  TextField,
  toggleValue,
} from '../../foundation/kit/index.ts'
import { currentTranslator, fillIn, nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { ScrollableLines } from '../ScrollableLines.tsx'
import { ConfirmReturnPreview } from './ConfirmReturnPreview.tsx'
import { calculateSellerReturnMoney, type SellerReturnMoney } from './money.ts'
import { SelectableLine } from './SelectableLine.tsx'
import { addToSelection, MissedScanNote, useLineScans } from './scannedLines.tsx'

interface Props {
  purchase: Purchase
  open: boolean
  onClose: () => void
  /** The lines selected at first. Default: all that can go back now. */
  preselectedIds?: string[]
}

/** Returns bought goods to their seller. Loads the bill again, because the seller may have been paid since. */
export function SellerReturnSheet({ open, purchase, ...props }: Props) {
  const purchaseQuery = useUncachedQuery({ url: open ? `/api/v1/purchases/${purchase.id}` : null })
  return (
    <BottomSheet open={open} onClose={props.onClose} title="pret.title">
      {purchaseQuery.data ? (
        <SellerReturnForm purchase={purchaseQuery.data} {...props} />
      ) : (
        <LoadState error={purchaseQuery.error} retry={purchaseQuery.refetch} />
      )}
    </BottomSheet>
  )
}

const reasonCodes = { faulty: 'fault', notWanted: 'not_selling', other: 'other' } as const
type ReasonKey = keyof typeof reasonCodes

function SellerReturnForm({ purchase, preselectedIds, onClose }: Omit<Props, 'open'>) {
  const { pick } = useUiLanguage()
  const mayAgreeCut = useIsOwnerOrManager()
  // Only an owner or manager may leave the money on the khata of a seller who isn't a dealer.
  const mayLeaveOnKhata = mayAgreeCut || dealerKinds.includes(purchase.kind)
  const accountsQuery = useCashAccountsQuery()
  const [reasonKey, setReasonKey] = useState<ReasonKey>('faulty')
  const [note, setNote] = useState('')
  const [cut, setCut] = useState('')
  const [typedRefund, setTypedRefund] = useState<string | null>(null)
  const [tappedAccountId, setTappedAccountId] = useState<string>()
  const accountId = tappedAccountId ?? findDefaultAccount(accountsQuery.data)?.id
  const [previewedRequest, setPreviewedRequest] = useState<PurchaseReturnRequest>()
  const isMounted = useIsMounted()
  const saveMutation = useShopMutation('POST', () => '/api/v1/returns/purchase')
  const preview = useUncachedQuery({
    method: 'POST',
    url: previewedRequest ? '/api/v1/returns/purchase/preview' : null,
    body: previewedRequest,
  })

  const selection = useLineSelection(purchase, preselectedIds, Boolean(previewedRequest))
  const selectedLines = selection.lines.filter(({ id }) => selection.selectedIds.includes(id))
  // A salesman may not see the prices of other users' purchases. The whole value then goes on the seller's khata.
  const knowsPrices = selection.lines.every((line) => line.net_cost !== undefined)
  const money = calculateSellerReturnMoney({
    linePrices: selectedLines.map((line) => line.net_cost ?? 0),
    due: purchase.balance_due ?? 0,
    cut,
    typedRefund,
  })

  function openPreview() {
    saveMutation.reset()
    setPreviewedRequest({
      purchase_id: purchase.id,
      line_ids: selectedLines.map((line) => line.id),
      refund_amount: money.refund,
      cut_amount: money.cut,
      ...(money.refund > 0 && { cash_account_id: accountId }),
    })
  }

  if (previewedRequest) {
    const reason = [currentTranslator()(`pret.why.${reasonKey}`), note.trim()].filter(Boolean).join(' — ')
    const save = (preview_token?: string) =>
      saveMutation
        .mutateAsync({ ...previewedRequest, reason, reason_code: reasonCodes[reasonKey], preview_token })
        .then(() => isMounted.current && onClose())
    return (
      <ConfirmReturnPreview
        hidesConfirmIfBlocked
        preview={preview}
        saveMutation={saveMutation}
        save={save}
        onBack={() => setPreviewedRequest(undefined)}
      />
    )
  }

  return (
    <Form onSubmit={openPreview} focus={false}>
      <Text text="pret.hint" size="sm" tone="muted" />
      <ReturnLines {...selection} />
      <ChoiceChips<ReasonKey>
        label="pret.why.title"
        options={(Object.keys(reasonCodes) as ReasonKey[]).map((value) => ({
          value,
          text: `pret.why.${value}`,
        }))}
        value={reasonKey}
        onChange={setReasonKey}
      />
      <TextField label="pret.note" maxLength={200} value={note} onChange={setNote} />
      {knowsPrices && mayAgreeCut && (
        <AmountField
          compact
          label="pret.cut"
          help="pret.cut"
          value={cut}
          maxValue={money.value}
          onChange={(typedCut) => {
            setCut(typedCut)
            setTypedRefund(null)
          }}
        />
      )}
      {knowsPrices && <SellerReturnTotals money={money} />}
      <RefundFields
        money={money}
        typedRefund={typedRefund}
        onTypedRefund={setTypedRefund}
        accountId={accountId}
        onChooseAccount={setTappedAccountId}
      />
      {!knowsPrices && (
        <Notice tone="plain">{pick(mayLeaveOnKhata ? 'pret.allToKhata' : 'pret.unpaid')}</Notice>
      )}
      {money.remainder > 0 && (
        <Notice tone="receivable">
          {mayLeaveOnKhata
            ? fillIn(pick('pret.restToKhata'), { n: formatWhole(money.remainder) })
            : pick('pret.unpaid')}
        </Notice>
      )}
      {knowsPrices && selectedLines.length > 0 && money.remainder === 0 && money.unpaid === 0 && (
        <Notice tone="ok">{pick('pret.zero')}</Notice>
      )}
      <BottomBar>
        <Button
          type="submit"
          full
          text="pret.confirm"
          missingField={selectedLines.length ? undefined : 'lines'}
          loading={selection.scans.isLookingUp}
        />
      </BottomBar>
    </Form>
  )
}

/** Selects the goods to return, by taps and by scans. While `isLocked` is true, scans select nothing. */
function useLineSelection(purchase: Purchase, preselectedIds: string[] | undefined, isLocked: boolean) {
  // Show the preselected phone first, even on a long bill, and goods that can't go back last.
  const sortPriority = ({ id, return_blocker }: PurchaseLine) =>
    preselectedIds?.includes(id) ? 0 : return_blocker ? 2 : 1
  const lines = purchase.lines
    .filter((line) => !line.returned_at)
    .sort((a, b) => sortPriority(a) - sortPriority(b))
  // Goods that can't go back are only selected one by one: the preview then says what must be done first.
  const returnableIds = lines.flatMap((line) => (line.return_blocker ? [] : line.id))
  const [chosenIds, selectLines] = useState<string[] | null>(preselectedIds?.length ? preselectedIds : null)
  const selectScannedLine = (id: string) => selectLines((previousIds) => addToSelection(previousIds, id))
  const scans = useLineScans(lines, selectScannedLine, { isLocked })
  return { lines, returnableIds, selectedIds: chosenIds ?? returnableIds, selectLines, scans }
}
type LineSelection = ReturnType<typeof useLineSelection>

function ReturnLines({ lines, returnableIds, selectedIds, selectLines, scans }: LineSelection) {
  return (
    <div data-part="lines" className="space-y-2">
      {lines.length > 1 && returnableIds.length > 0 && (
        <div className="flex justify-end">
          <ChipButton
            text={selectedIds.length ? 'ret.untickAll' : 'label.selectAll'}
            onClick={() => selectLines(selectedIds.length ? [] : returnableIds)}
          />
        </div>
      )}
      <MissedScanNote missedScan={scans.missed} />
      <ScrollableLines>
        <CardList>
          {lines.map((line) => (
            <SelectableLine
              key={line.id}
              title={line.device_label ?? line.description}
              sub={<span className="number">{line.imei1 ?? `× ${line.pieces}`}</span>}
              right={
                <span className="flex flex-col items-end gap-0.5">
                  {line.net_cost !== undefined && <MoneyAmount value={line.net_cost} tone="ink" />}
                  {line.return_blocker && <Badge text={`pret.blocked.${line.return_blocker}`} />}
                </span>
              }
              isSelected={selectedIds.includes(line.id)}
              onToggle={() => selectLines(toggleValue(selectedIds, line.id))}
            />
          ))}
        </CardList>
      </ScrollableLines>
    </div>
  )
}

interface RefundProps {
  money: SellerReturnMoney
  /** The amount as typed. `null`: the seller gives back everything that he owes. */
  typedRefund: string | null
  onTypedRefund: (typedRefund: string) => void
  accountId: string | undefined
  onChooseAccount: (accountId: string) => void
}

/** What the seller gives back now, and into which account it goes. */
function RefundFields({ money, typedRefund, onTypedRefund, accountId, onChooseAccount }: RefundProps) {
  const accountsQuery = useCashAccountsQuery()
  return (
    <>
      {money.maxRefund > 0 && (
        <AmountField
          label="pret.gotNow"
          help="pret.gotNow"
          value={typedRefund ?? String(money.maxRefund)}
          maxValue={money.maxRefund}
          onChange={onTypedRefund}
        />
      )}
      {money.refund > 0 && accountsQuery.error && !accountsQuery.data && (
        <LoadState error={accountsQuery.error} retry={accountsQuery.refetch} />
      )}
      {money.refund > 0 && accountsQuery.data && accountsQuery.data.length > 1 && (
        <ChoiceChips
          options={accountsQuery.data.map((account) => ({ value: account.id, text: nameOf(account) }))}
          value={accountId}
          onChange={onChooseAccount}
        />
      )}
    </>
  )
}

const renderMutedAmount = (amount: number, sign = '') => (
  <span className="number text-muted">{sign + formatMoney(amount)}</span>
)

const SellerReturnTotals = ({ money }: { money: SellerReturnMoney }) => (
  <div data-testid="seller-return-sums" className="card px-4 py-2">
    <KeyValueRow k="pret.value" v={formatMoney(money.value)} />
    {money.cut > 0 && <KeyValueRow k="pret.cutLine" v={renderMutedAmount(money.cut, '− ')} />}
    <KeyValueRow k="pret.owedBefore" help="pret.owed" v={renderMutedAmount(money.due)} />
    {money.cancelledDebt > 0 && <KeyValueRow k="pret.cancelled" v={formatMoney(money.cancelledDebt)} />}
    {money.unpaid > 0 && <KeyValueRow k="pret.stillOwed" v={<MoneyAmount value={-money.unpaid} />} />}
    <KeyValueRow k="pret.back" v={<MoneyAmount value={money.maxRefund} size="lg" />} />
  </div>
)
