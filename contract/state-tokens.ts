import type { Api } from './api.ts'

/** The writes that need a state token, each with the name of the token's field. */
export const stateTokenFields = {
  'POST /sales/:id/replace': 'bill_token',
  'POST /purchases/:id/replace': 'bill_token',
  'PUT /devices/:id/verification': 'check_token',
  'POST /repairs/:id/deliver': 'bill_token',
  'PUT /repairs/:id/parts': 'parts_token',
  'POST /returns/sale': 'preview_token',
  'POST /returns/purchase': 'preview_token',
  'POST /returns/:id/replace': 'preview_token',
  'POST /returns/:id/void': 'preview_token',
  'PUT /expenses/:id': 'expense_token',
  'PUT /payments/:id': 'payment_token',
  'POST /expenses/day-close': 'drawer_token',
} as const satisfies Partial<Record<keyof Api, string>>
