/** The names and columns that differ between sales and purchases. */
export const billKinds = {
  sale: {
    /** The name in debts and in the activity log. */
    document: 'invoice',
    /** The sum of khatas that an unpaid bill belongs to: what people owe the shop, or what the shop owes. */
    people: 'receivable',
    owedBoxItems: 'owed_to_buyer',
    /** Columns of a line: its quantity, its price, its part of the bill's total, and its value when it is returned. */
    pieces: 'qty',
    price: 'unit_price_paisa',
    worth: 'net_total_paisa',
    returnWorth: 'net_total_paisa',
  },
  purchase: {
    document: 'purchase',
    people: 'payable',
    owedBoxItems: 'owed_by_seller',
    pieces: 'pieces',
    price: 'unit_cost_paisa',
    worth: 'landed_cost_paisa',
    returnWorth: 'net_cost_paisa',
  },
} as const
export type BillKind = keyof typeof billKinds
