import { expect, test } from 'vitest'
import { splitBillByUnit } from './unit-deals.ts'

const back = { id: 'r', no: 'RET-1', day: '2026-01-02', reason: null, amount_paisa: 500, refund_paisa: 0 }

interface Case {
  rule: string
  upfront: number
  due: number
  /** The payment's number, its amount, and the phone for which it was made. */
  payments?: [string, number, string | null][]
  /** The debt that the return of phone `b` cancelled. */
  cleared?: number
  /** Expected for this phone: paid with the sale, paid later, left to pay. */
  a: [number, number[], number]
  b: [number, number[], number]
}

test.each<Case>([
  { rule: 'a payment of one rupee isn’t split', upfront: 100, due: 900, a: [100, [], 400], b: [0, [], 500] },
  { rule: 'a payment of one paisa isn’t split', upfront: 1, due: 999, a: [1, [], 499], b: [0, [], 500] },
  {
    rule: 'an overpayment of one pays the other',
    upfront: 0,
    due: 300,
    payments: [['p', 700, 'a']],
    a: [0, [500], 0],
    b: [0, [200], 300],
  },
  {
    rule: 'a shared payment is listed on both',
    upfront: 0,
    due: 600,
    payments: [
      ['p', 100, 'a'],
      ['p', 300, 'b'],
    ],
    a: [0, [100], 400],
    b: [0, [300], 200],
  },
  {
    rule: 'nothing is owed on a returned phone',
    upfront: 200,
    due: 300,
    cleared: 500,
    a: [200, [], 300],
    b: [0, [], 0],
  },
  {
    rule: 'a returned phone still shows as paid',
    upfront: 1000,
    due: 0,
    cleared: 0,
    a: [500, [], 0],
    b: [500, [], 0],
  },
])('two phones of 500 on one bill: $rule', ({ upfront, due, payments = [], cleared, a, b }) => {
  const deals = splitBillByUnit({
    type: 'invoice',
    id: 'bill',
    no: 'INV-1',
    day: '2026-01-01',
    party_id: null,
    party_name: null,
    party_phone: null,
    total_paisa: 1000,
    upfront_paisa: upfront,
    due_paisa: due,
    lines: ['a', 'b'].map((id) => ({
      line_id: id,
      device_id: id,
      round: 2,
      label: id,
      agreed_paisa: 500,
      returned: id === 'b' && cleared !== undefined ? { ...back, cancelled_debt_paisa: cleared } : null,
    })),
    payments: payments.map(([no, amount_paisa, device_id]) => ({
      payment_id: no,
      no,
      day: back.day,
      at: '',
      method: 'cash',
      amount_paisa,
      device_id,
    })),
  })
  expect(
    deals.map((deal) => [
      deal.upfront_paisa,
      deal.payments.map((part) => part.amount_paisa),
      deal.remaining_paisa,
    ]),
  ).toEqual([a, b])
})
