import type { ReturnRecord } from '../../../../contract/trade/returns.ts'

/** The texts that differ between returns from customers and to sellers. */
export const returnTexts = {
  sale: {
    refund: 'ret.t.refund',
    kept: 'ret.t.kept',
    party: 'ret.d.customer',
    price: 'ret.d.soldFor',
    billsPath: '/sales',
  },
  purchase: {
    refund: 'ret.t.refundGot',
    kept: 'ret.t.cutLost',
    party: 'ret.d.supplier',
    price: 'ret.d.boughtFor',
    billsPath: '/purchases',
  },
} as const

export const hasUnits = ({ items }: ReturnRecord) => items.some(({ device_id }) => device_id)
