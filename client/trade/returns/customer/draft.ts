import { toPaisa, toRupees } from '../../../../contract/money.ts'
import type { Party } from '../../../../contract/parties.ts'
import type { ReturnRecord, SaleReturnRequest } from '../../../../contract/trade/returns.ts'
import type { Sale, SaleLine } from '../../../../contract/trade/sales.ts'
import { calculateCustomerReturnMoney } from '../money.ts'

/** A return that is being entered. A field that is `null` or absent has the value that the bill suggests. */
export interface ReturnDraft {
  billId?: string | undefined
  /** The unit by which the bill was found. Only its line is selected at first. */
  unitId?: string | undefined
  selectedIds: string[] | null
  /** Who returns goods from a bill without a customer. */
  party?: Party | null | undefined
  credit: string | null
  /** From where the customer gets his money: the id of a cash account, or `khata`. */
  source?: string
  refund: string | null
  remainderTo: 'cut' | 'khata'
  reason: string
  reasonCode: NonNullable<SaleReturnRequest['reason_code']> | null
  condition: 'ok' | 'damaged'
  /** `correctedReturn`: the saved return that this one corrects. `correctionReason`: the reason. */
  correctedReturn?: ReturnRecord
  correctionReason: string
}

export interface DraftProps {
  draft: ReturnDraft
  /** Changes some fields of the draft. Pass a function to calculate the changes from the latest draft. */
  changeDraft: (changes: Partial<ReturnDraft> | ((latestDraft: ReturnDraft) => Partial<ReturnDraft>)) => void
}

export const emptyReturnDraft: ReturnDraft = {
  selectedIds: null,
  credit: null,
  refund: null,
  remainderTo: 'cut',
  reason: '',
  reasonCode: null,
  condition: 'ok',
  correctionReason: '',
}

/** Selects lines, and clears amounts that were typed for other goods. */
export const fieldsForSelection = (selectedIds: string[] | null) => ({
  selectedIds,
  credit: null,
  refund: null,
})

export const fieldsForBill = (billId: string, unitId?: string) => ({
  billId,
  unitId,
  party: undefined,
  ...fieldsForSelection(null),
})

/** Fills the draft from a saved return, so that saving it unchanged moves no money. */
export const returnDraftFromSaved = (savedReturn: ReturnRecord): Partial<ReturnDraft> => ({
  ...fieldsForBill(savedReturn.document_id),
  selectedIds: savedReturn.lines.map((line) => line.invoice_line_id),
  ...typedAmountsFromSaved(savedReturn),
  reason: savedReturn.reason ?? '',
  reasonCode: savedReturn.reason_code === 'not_selling' ? null : savedReturn.reason_code,
  condition: savedReturn.item_condition ?? 'ok',
  correctedReturn: savedReturn,
})

/**
 * Returns the amounts that have to be in the form's fields so that it calculates the saved return again. What the customer owed on
 * the bill is cancelled first, and only the rest is paid out, credited or kept.
 */
function typedAmountsFromSaved(savedReturn: ReturnRecord): Partial<ReturnDraft> {
  const {
    amount = 0,
    refund = 0,
    kept = 0,
    to_khata = 0,
    due_without: dueWithoutReturn = 0,
    refund_account_id,
  } = savedReturn
  const cancelledDebt = Math.min(amount, dueWithoutReturn)
  const isCreditedToKhata = to_khata > cancelledDebt
  return {
    credit: to_khata === cancelledDebt ? null : String(toRupees(toPaisa(amount) - toPaisa(kept))),
    refund: String(refund),
    remainderTo: isCreditedToKhata ? 'khata' : 'cut',
    ...(refund_account_id ? { source: refund_account_id } : isCreditedToKhata && { source: 'khata' }),
  }
}

/** Calculates the lines and amounts of the return from the draft and its bill. */
export function calculateReturn(draft: ReturnDraft, sale: Sale, defaultAccountId: string | undefined) {
  const correctedReturn = draft.correctedReturn?.document_id === sale.id ? draft.correctedReturn : undefined
  const isReturnable = (line: SaleLine) =>
    !line.returned_at || Boolean(correctedReturn?.lines.some(({ invoice_line_id: id }) => id === line.id))
  const isSelected = (line: SaleLine) =>
    draft.selectedIds?.includes(line.id) ?? (!draft.unitId || line.device_id === draft.unitId)
  const lines = sale.lines.filter((line) => isReturnable(line) && isSelected(line))
  const hasKhata = sale.party_id !== null
  const refundSource = (draft.source === 'khata' && !hasKhata ? undefined : draft.source) ?? defaultAccountId
  const money = calculateCustomerReturnMoney({
    linePrices: lines.map((line) => line.net_total),
    // `due_without`: what would still be owed on the bill without the return that is being corrected.
    due: correctedReturn?.due_without ?? sale.balance_due,
    credit: hasKhata ? draft.credit : null,
    refund: refundSource === 'khata' ? '0' : draft.refund,
    remainderTo: !hasKhata ? 'cut' : refundSource === 'khata' ? 'khata' : draft.remainderTo,
  })
  return {
    sale,
    isReturnable,
    lines,
    hasKhata,
    source: refundSource,
    money,
    unitId: lines.find((line) => line.device_id)?.device_id,
  }
}
export type CalculatedReturn = ReturnType<typeof calculateReturn>

export function toReturnRequest(
  draft: ReturnDraft,
  { sale, lines, source: refundSource, money, unitId }: CalculatedReturn,
): SaleReturnRequest {
  const { refund, kept } = money
  return {
    invoice_id: sale.id,
    line_ids: lines.map((line) => line.id),
    settlement: refund > 0 ? 'refund' : kept > 0 ? 'income' : 'credit',
    ...(refund + kept > 0 && { refund_amount: refund, kept_amount: kept }),
    ...(refund > 0 && { cash_account_id: refundSource }),
    ...(draft.reason && { reason: draft.reason }),
    ...(draft.reasonCode && { reason_code: draft.reasonCode }),
    ...(unitId && { item_condition: draft.condition }),
  }
}
