import { expect, test } from 'vitest'
import { aParty } from '../../testing/records.ts'
import { calculateExchangeMoney } from './ExchangePaymentStep.tsx'

test.each([
  { tradeIn: 45_000, previous: 0, paid: '', refund: null, falls: { paid: 0, refund: 0, balance: 15_000 } },
  {
    tradeIn: 45_000,
    previous: 0,
    paid: '15000',
    refund: '900',
    falls: { paid: 15_000, refund: 0, balance: 0 },
  },
  { tradeIn: 70_000, previous: 0, paid: '900', refund: null, falls: { paid: 0, refund: 10_000, balance: 0 } },
  { tradeIn: 70_000, previous: 0, paid: '', refund: '4000', falls: { refund: 4000, balance: -6000 } },
  { tradeIn: 70_000, previous: 0, paid: '', refund: '99999', falls: { refund: 10_000 } },
  {
    tradeIn: 60_000,
    previous: 5000,
    paid: '900',
    refund: '900',
    falls: { paid: 0, refund: 0, balance: 5000 },
  },
])(
  'exchanging an old phone worth $tradeIn for a phone at 60,000 gives $falls',
  ({ tradeIn, previous, falls, ...typed }) => {
    const party = aParty({ balance: previous })
    expect(calculateExchangeMoney(60_000, tradeIn, party, typed)).toMatchObject(falls)
  },
)
