/** The names and columns that differ between sales and purchases. */
export const billKinds = {
  sale: {
    /** The name in debts and in the activity log. */
    document: 'invoice',
    /** The sum of khatas that an unpaid bill belongs to: what people owe the shop, or what the shop owes. */
    people: 'receivable',
    boxItemOwedColumn: 'owed_to_buyer',
    /** Columns of a line: its quantity, its price, its part of the bill's total, and its value when it is returned. */
    pieces: 'qty',
    price: 'unit_price_paisa',
    lineTotalColumn: 'net_total_paisa',
    returnValueColumn: 'net_total_paisa',
  },
  purchase: {
    document: 'purchase',
    people: 'payable',
    boxItemOwedColumn: 'owed_by_seller',
    pieces: 'pieces',
    price: 'unit_cost_paisa',
    lineTotalColumn: 'landed_cost_paisa',
    returnValueColumn: 'net_cost_paisa',
  },
} as const
export type BillKind = keyof typeof billKinds
