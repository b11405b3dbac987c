import type { Api } from '../../contract/api.ts'
import type { SecurityKind } from '../../contract/reports/audit-staff.ts'

export type Write = Exclude<keyof Api, `GET ${string}`>

/**
 * Where the owner can see a write. `security`: the kinds of records in the security list. `hisaab`: the place in the day's
 * hisaab. `none`: the reason why he needn't see it.
 */
type Trace = { security: SecurityKind[]; hisaab?: string } | { hisaab: string } | { none: string }

const harmless = { none: 'moves no price, cost, identity, stock or money' }
const preview = { none: 'nothing of it is kept' }
const signIn = { none: 'signing in: the login activity lists it' }
const goodsStay = { none: 'goods stay the shop’s: the lists of what is out or kept for somebody show them' }
const textOnly = { none: 'only words' }

/**
 * What the owner can see of each write afterwards. If a new route is missing here, the type check fails.
 *
 * A write must be in the security list if goods or money leave the shop below their recorded value, if a record gets another
 * name, party or day, or if one user makes the write in the name of another.
 */
export const traces = {
  // Money
  'POST /payments': { security: ['dated_back'], hisaab: 'udhaar back, paid out, or len-den' },
  'PUT /payments/:id': { security: ['void'] },
  'POST /payments/:id/void': { security: ['void'] },
  'POST /payments/settle/:party_id': { none: 'money that came before finds its bills: none moves' },
  'PATCH /payments/:id/due-date': { none: 'the debt stays, and the khata shows it late by its new date' },
  'POST /payments/lending/:party_id/remind': harmless,
  'POST /expenses': { security: ['dated_back'], hisaab: 'expenses' },
  'PUT /expenses/:id': { security: ['reversal', 'renamed'] },
  'POST /expenses/:id/void': { security: ['reversal'] },
  'PATCH /expenses/categories/:id': textOnly,
  'DELETE /expenses/categories/:id': { security: ['delete'] },
  'POST /expenses/day-close': { security: ['drawer'] },
  'POST /ledger/accounts': { security: ['opening_balance'] },
  'PATCH /ledger/accounts/:id': { security: ['opening_balance'] },
  'DELETE /ledger/accounts/:id': { security: ['delete'] },
  'POST /ledger/transfers': { security: ['transfer'] },
  'POST /ledger/groups/:id/reverse': { security: ['reversal'] },
  'POST /ledger/parties/:id/opening-balance': { security: ['opening_balance'] },
  'POST /ledger/opening-balances/:id/undo': { security: ['reversal'] },
  'POST /installments/:id/collect': { hisaab: 'udhaar back' },
  'POST /installments/:id/cancel': { none: 'the debt stays on the khata, due at once' },
  'POST /installments/:id/remind': harmless,

  // Sales, exchanges, returns
  'POST /sales': { security: ['below_asking', 'below_cost', 'discount', 'dated_back'], hisaab: 'sales' },
  'POST /sales/:id/replace': { security: ['void'] },
  'POST /sales/:id/void': { security: ['void'] },
  'POST /sales/:id/customer': { security: ['renamed'] },
  'POST /sales/held': preview,
  'DELETE /sales/held/:id': preview,
  'POST /loans/:id/sell': { security: ['below_asking', 'below_cost'] },
  'POST /exchanges': { security: ['below_asking'], hisaab: 'exchanged' },
  'POST /exchanges/:id/void': { security: ['void'] },
  'POST /returns/sale': { hisaab: 'returns' },
  'POST /returns/purchase': { security: ['sent_back'] },
  'POST /returns/:id/replace': { security: ['reversal'] },
  'POST /returns/:id/void': { security: ['reversal'] },
  'PATCH /returns/:id': textOnly,
  'POST /returns/sale/preview': preview,
  'POST /returns/purchase/preview': preview,
  'POST /returns/:id/replace/preview': preview,

  // Purchases
  'POST /purchases': { security: ['dated_back'], hisaab: 'stock' },
  'POST /purchases/:id/replace': { security: ['void', 'asking_changed', 'renamed'] },
  'POST /purchases/:id/void': { security: ['void'] },
  'POST /purchases/:id/party': { security: ['renamed'] },
  'POST /purchases/:id/paid': { security: ['reversal'] },
  'POST /purchases/cost': { security: ['reversal'] },

  // Phones and other units
  'PATCH /devices/:id': { security: ['asking_changed', 'renamed'] },
  'POST /devices/:id/correct-imei': { security: ['renamed'] },
  'POST /devices/opening-stock': { security: ['stock_adjust'] },
  'POST /devices/:id/cancel-opening': { security: ['reversal'] },
  'POST /devices/:id/use-for-parts': { security: ['stock_adjust'] },
  'POST /devices/:id/turned-up': { security: ['reversal'] },
  'POST /devices/from-item/:id': { security: ['stock_adjust'] },
  'POST /devices/reclassify/preview': preview,
  'POST /devices/reclassify/apply': textOnly,
  'POST /devices/:id/events': { security: ['stock_adjust'] },
  'POST /devices/:id/lock-check': harmless,
  'POST /devices/:id/pta-check': harmless,
  'POST /devices/:id/reserve': goodsStay,
  'POST /devices/:id/release': goodsStay,
  'PUT /devices/:id/verification': { none: 'the audit of ID checks shows it' },
  'POST /devices/:id/verification/override': { security: ['bypass'] },
  'POST /loans': goodsStay,
  'POST /loans/:id/return': goodsStay,
  'POST /loans/:id/cancel': goodsStay,
  'POST /transfers': { none: 'goods go to another shop of the owner: the list of transfers shows them' },
  'POST /transfers/:id/undo': { none: 'goods come back from another shop of the owner' },

  // Items
  'POST /accessories': { security: ['stock_adjust'] },
  'POST /accessories/with-variants': { security: ['stock_adjust'] },
  'POST /accessories/:id/variants': { security: ['stock_adjust'] },
  'PATCH /accessories/:id': { security: ['asking_changed', 'renamed'] },
  'POST /accessories/bulk-price': { security: ['asking_changed'] },
  'POST /accessories/:id/adjust': { security: ['stock_adjust'] },
  'POST /accessories/:id/movements/:movement_id/undo': { security: ['reversal'] },
  'DELETE /accessories/:id': { security: ['delete'] },
  'POST /accessories/:id/reserve': goodsStay,
  'POST /accessories/reservations/:id/release': goodsStay,
  'POST /accessories/pending/:id/deliver': { none: 'what a sold box still owed its buyer' },

  // Repairs
  'POST /repairs': { hisaab: 'repairs: the advance' },
  'PATCH /repairs/:id': { security: ['reversal'] },
  'PUT /repairs/:id/parts': { security: ['reversal'] },
  'POST /repairs/:id/status': { security: ['reversal'] },
  'POST /repairs/:id/deliver': { security: ['below_asking', 'below_cost', 'stock_adjust'] },
  'POST /repairs/:id/reopen': { security: ['reversal'] },
  'POST /repairs/:id/cancel': { security: ['reversal'] },
  'POST /repairs/:id/lab': goodsStay,
  'POST /repairs/:id/lab/:trip_id/back': { hisaab: 'other: what the lab was paid' },
  'POST /repairs/:id/lab/:trip_id/cancel': goodsStay,

  // Parties and imported sheets
  'POST /parties': harmless,
  'PATCH /parties/:id': { security: ['renamed'] },
  'DELETE /parties/:id': { security: ['delete'] },
  'POST /bulk/import/:kind': { security: ['below_asking', 'below_cost', 'security'] },
  'POST /bulk/imports/:id/undo': { security: ['delete', 'reversal'] },
  'POST /bulk/preview/:kind': preview,

  // The provider's routes
  'POST /admin/shops': { none: 'the shop begins with it' },
  'POST /admin/shops/:id/branches': { security: ['security'] },
  'POST /admin/shops/:id/delete': { security: ['security'] },
  'POST /admin/shops/:id/restore': { security: ['security'] },
  'POST /admin/shops/:id/enter': { security: ['security'] },
  'POST /admin/shops/:id/owner-password': { security: ['security'] },
  'POST /admin/shops/:id/owner-pin': { security: ['security'] },
  'PATCH /admin/shops/:id/deployment': harmless,
  'PATCH /admin/shops/:id/modules': harmless,
  'POST /admin/password-requests/:id/done': harmless,
  'POST /admin/shop-requests/:id/done': harmless,
  'POST /public/shop-requests': harmless,

  // Staff, devices and sign-in
  'PATCH /staff/:id': { security: ['security'] },
  'POST /staff': { none: 'only the owner does it' },
  'POST /staff-access/requests/:id/approve': { none: 'only the owner does it' },
  'POST /staff-access/requests/:id/reject': { none: 'only the owner does it' },
  'POST /staff-access/requests/:id/revoke': { none: 'only the owner does it' },
  'POST /staff-access/stock_tally/request': harmless,
  'POST /security/devices/:id/approve': { none: 'only the owner does it' },
  'POST /security/devices/:id/reject': { none: 'only the owner does it' },
  'POST /security/devices/:id/revoke': { none: 'only the owner does it' },
  'POST /security/logout-staff': { none: 'only the owner does it' },
  'PUT /security/rules': { none: 'only the owner does it' },
  'POST /login-activity/:id/end': { none: 'only the owner does it' },
  'POST /auth/reset-password': signIn,
  'PUT /me/password': signIn,
  'PUT /me/pin': signIn,
  'POST /auth/login': signIn,
  'POST /auth/pin-login': signIn,
  'POST /auth/logout': signIn,
  'POST /auth/refresh': signIn,
  'POST /auth/signup': signIn,
  'POST /auth/forgot': signIn,
  'POST /auth/link': signIn,
  'POST /auth/otp/send': signIn,
  'POST /auth/otp/verify': signIn,
  'POST /auth/passkey/login': signIn,
  'POST /auth/passkey/login-options': signIn,
  'POST /auth/passkey/register': signIn,
  'POST /auth/passkey/register-options': signIn,
  'POST /auth/fingerprint/device': signIn,
  'POST /auth/fingerprint/device-login': signIn,
  'DELETE /auth/fingerprint/keys/:id': signIn,

  // Settings, lists and other routes
  'PATCH /shops/current': { none: 'only the owner does it' },
  'POST /shops/current/clock': { none: 'only the owner does it' },
  'POST /shops/current/logo': harmless,
  'DELETE /shops/current/logo': harmless,
  'PATCH /barcodes/settings': harmless,
  'POST /barcodes/backfill': harmless,
  'POST /barcodes/count': preview,
  'POST /labels/price-code/preview': preview,
  'PUT /notifications/settings': harmless,
  'POST /notifications/:id/mark-sent': harmless,
  'POST /notifications/daily-report': harmless,
  'POST /notifications/reminders': harmless,
  'PUT /fbr/settings': { none: 'only the owner does it' },
  'POST /fbr/send-pending': harmless,
  'POST /fbr/submissions/:id/send': harmless,
  'POST /fbr/submissions/:id/corrected': {
    none: 'the bill’s own page says who, and the goods are told of already',
  },
  'POST /fbr/test': harmless,
  'PUT /attendance/:user_id/:day': { none: 'only the owner does it' },
  'POST /attendance/check-in': harmless,
  'POST /attendance/check-out': harmless,
  'POST /ai/chat': harmless,
  'POST /ai/read-photo': harmless,
  'POST /files': harmless,
  'POST /catalogue/brands': textOnly,
  'POST /catalogue/models': textOnly,
  'POST /catalogue/storages': textOnly,
  'POST /catalogue/colours': textOnly,
  'PATCH /catalogue/brands/:id': { security: ['renamed'] },
  'PATCH /catalogue/models/:id': { security: ['renamed'] },
  'PATCH /catalogue/storages/:id': { security: ['renamed'] },
  'PATCH /catalogue/colours/:id': textOnly,
  'DELETE /catalogue/brands/:id': { security: ['delete'] },
  'DELETE /catalogue/models/:id': { security: ['delete'] },
  'DELETE /catalogue/storages/:id': { security: ['delete'] },
  'DELETE /catalogue/colours/:id': { security: ['delete'] },
} satisfies Record<Write, Trace>
