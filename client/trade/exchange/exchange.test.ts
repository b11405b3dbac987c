import { expect, test } from 'vitest'
import { aParty } from '../../testing/records.ts'
import { calculateExchangeMoney } from './ExchangePaymentStep.tsx'

test.each([
  {
    rule: 'puts the unpaid rest on the khata',
    tradeIn: 45_000,
    expected: { paid: 0, refund: 0, balance: 15_000 },
  },
  {
    rule: 'is settled if the difference is paid',
    tradeIn: 45_000,
    paid: '15000',
    refund: '900',
    expected: { paid: 15_000, refund: 0, balance: 0 },
  },
  {
    rule: 'pays the customer the difference',
    tradeIn: 70_000,
    paid: '900',
    expected: { paid: 0, refund: 10_000, balance: 0 },
  },
  {
    rule: 'leaves an unpaid refund on the khata',
    tradeIn: 70_000,
    refund: '4000',
    expected: { refund: 4000, balance: -6000 },
  },
  {
    rule: 'refunds no more than the difference',
    tradeIn: 70_000,
    refund: '99999',
    expected: { refund: 10_000 },
  },
  {
    rule: 'moves no money, and keeps old udhaar',
    tradeIn: 60_000,
    previous: 5000,
    paid: '900',
    refund: '900',
    expected: { paid: 0, refund: 0, balance: 5000 },
  },
])(
  'exchanging an old phone worth $tradeIn for a phone at 60,000 $rule',
  ({ tradeIn, previous = 0, paid = '', refund = null, expected }) => {
    const party = aParty({ balance: previous })
    expect(calculateExchangeMoney(60_000, tradeIn, party, { paid, refund })).toMatchObject(expected)
  },
)
