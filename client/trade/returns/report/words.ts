import { formatWhole, withCurrency } from '../../../foundation/format/index.ts'

/** What differs between the two directions, in the report and in a return's detail. */
export const wordsOf = {
  sale: {
    refund: 'ret.t.refund',
    kept: 'ret.t.kept',
    party: 'ret.d.customer',
    price: 'ret.d.soldFor',
    bills: '/sales',
  },
  purchase: {
    refund: 'ret.t.refundGot',
    kept: 'ret.t.cutLost',
    party: 'ret.d.supplier',
    price: 'ret.d.boughtFor',
    bills: '/purchases',
  },
} as const

/** A salesman is not sent what a seller was given back: to him it is a dash, and no false 0. */
export const wholeMoney = (amount: number | undefined) =>
  amount === undefined ? '—' : `${Math.round(amount) < 0 ? '-' : ''}${withCurrency(formatWhole(amount))}`
