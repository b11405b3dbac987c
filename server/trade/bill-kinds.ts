/**
 * In what a sale and a purchase differ, where they are else alike. What only has the other name in it, such as `sale_line` and
 * `purchase_line`, is written with the kind itself.
 */
export const billKinds = {
  sale: {
    /** As debts and the activity log call it. */
    document: 'invoice',
    people: 'receivable',
    owedOfBox: 'owed_to_buyer',
    /** Of a line, in columns: how many, at what price, and what it is worth on its bill and when it comes back. */
    pieces: 'qty',
    price: 'unit_price_paisa',
    worth: 'net_total_paisa',
    worthBack: 'net_total_paisa',
  },
  purchase: {
    document: 'purchase',
    people: 'payable',
    owedOfBox: 'owed_by_seller',
    pieces: 'pieces',
    price: 'unit_cost_paisa',
    worth: 'landed_cost_paisa',
    worthBack: 'net_cost_paisa',
  },
} as const
export type BillKind = keyof typeof billKinds
