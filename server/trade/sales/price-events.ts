import { type Paisa, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import { groupIntoLots } from '../../core/lots.ts'
import type { NewSecurityEvent } from '../../core/security-events.ts'
import type { CheckedSale } from './check.ts'

interface SoldLine {
  label: string
  device_id: string | null
  item_id: string | null
  qty: number
  /** The asking price of a unit, or the lowest price of an item. */
  asking_paisa: Paisa | null
  unit_price_paisa: Paisa
  cost_paisa: Paisa
  tax_paisa: Paisa
  net_total_paisa: Paisa
}

/**
 * Lists what the owner should see of a sale's prices: a discount, and goods below their asking price or cost. For an edited bill,
 * only what its old version didn't have.
 */
export function listPriceEvents(
  { edited: previousSale, party_name, totals, approvals }: CheckedSale,
  { id, no }: { id: string; no: string },
  lines: SoldLine[],
): NewSecurityEvent[] {
  const approved_by = approvals.billApprover?.name ?? null
  const bill = { ref: no, approved_by, link: { type: 'invoice', id } } as const
  const lineEvents = lines.flatMap(({ label, qty, asking_paisa, unit_price_paisa, cost_paisa, ...line }) => {
    const wasOnOldBill = previousSale?.lines.some(
      ({ device_id, accessory_id, net_total }) =>
        (device_id ?? accessory_id) === (line.device_id ?? line.item_id) &&
        toPaisa(net_total) === line.net_total_paisa,
    )
    const belowAsking = {
      kind: 'below_asking',
      before: asking_paisa ?? 0,
      after: unit_price_paisa,
      qty,
    } as const
    const income = line.net_total_paisa - line.tax_paisa
    const belowCost = { kind: 'below_cost', before: cost_paisa, after: income, qty: 1 } as const
    return [belowAsking, belowCost].flatMap(({ kind, before, after, qty }) =>
      after < before && !wasOnOldBill
        ? {
            ...bill,
            kind,
            label,
            before: toRupees(before),
            after: toRupees(after),
            amount_paisa: (after - before) * qty,
          }
        : [],
    )
  })
  const oldDiscount = sumOf(previousSale?.lines ?? [], (line) => toPaisa(line.discount))
  const discount = toPaisa(totals.discount)
  return [
    // Fifty equal phones are one entry.
    ...groupIntoLots(lineEvents, (event) => event).map((lot) => ({
      ...lot[0]!,
      ...(lot.length > 1 && { label: `${lot.length} × ${lot[0]!.label}` }),
      amount_paisa: sumOf(lot, (event) => event.amount_paisa),
    })),
    ...(discount > oldDiscount
      ? [
          {
            ...bill,
            kind: 'discount' as const,
            label: party_name,
            before: totals.subtotal,
            after: toRupees(toPaisa(totals.subtotal) - discount),
            amount_paisa: -discount,
          },
        ]
      : []),
  ]
}
