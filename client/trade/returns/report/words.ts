import type { ReturnRecord } from '../../../../contract/trade/returns.ts'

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

/** Or counted items alone. */
export const hasUnits = ({ items }: ReturnRecord) => items.some(({ device_id }) => device_id)
