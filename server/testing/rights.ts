/**
 * Who may call each route. A test compares these lists with the server's routes (`app.test.ts`). The function behind a route may
 * still refuse a request, or leave out parts of the answer, depending on the user.
 */
export const rights = {
  everybody: `
    /auth/fingerprint/device-login POST
    /auth/forgot POST
    /auth/login POST
    /auth/logout POST
    /auth/otp/send POST
    /auth/otp/verify POST
    /auth/passkey/login POST
    /auth/passkey/login-options POST
    /auth/pin-login POST
    /auth/refresh POST
    /auth/reset-password POST
    /auth/signup POST
    /documents/fonts.css GET
    /documents/fonts/:name GET
    /public/bill/:token GET
    /public/info GET
    /public/repair/:token GET
    /public/shop-requests POST`,
  'signed in': `
    /auth/fingerprint GET
    /auth/fingerprint/device POST
    /auth/fingerprint/keys/:id DELETE
    /auth/passkey/register POST
    /auth/passkey/register-options POST
    /me GET
    /me/password PUT
    /me/pin PUT`,
  provider: `
    /admin/business/overview GET
    /admin/business/shops GET
    /admin/password-requests GET
    /admin/password-requests/:id/done POST
    /admin/shop-requests GET
    /admin/shop-requests/:id/done POST
    /admin/shops GET POST
    /admin/shops/:id/branches POST
    /admin/shops/:id/credential-history GET
    /admin/shops/:id/delete POST
    /admin/shops/:id/deployment PATCH
    /admin/shops/:id/enter POST
    /admin/shops/:id/modules PATCH
    /admin/shops/:id/owner-password POST
    /admin/shops/:id/owner-pin POST
    /admin/shops/:id/restore POST`,
  owner: `
    /attendance GET
    /attendance/:user_id/:day PUT
    /attendance/summary GET
    /barcodes/backfill POST
    /barcodes/settings GET PATCH
    /barcodes/test-label GET
    /fbr/send-pending POST
    /fbr/settings GET PUT
    /fbr/submissions GET
    /fbr/test POST
    /labels/price-code/preview POST
    /labels/printer-test GET
    /ledger/accounts POST
    /ledger/accounts/:id PATCH DELETE
    /login-activity GET
    /login-activity/:id/end POST
    /notifications/daily-report POST
    /notifications/settings GET PUT
    /plan/backup GET
    /security GET
    /security/devices/:id/approve POST
    /security/devices/:id/reject POST
    /security/devices/:id/revoke POST
    /security/logout-staff POST
    /security/rules PUT
    /shop-audit/security GET
    /shops/current PATCH
    /shops/current/clock POST
    /shops/current/logo POST DELETE
    /staff GET POST
    /staff-access/requests/:id/approve POST
    /staff-access/requests/:id/reject POST
    /staff-access/requests/:id/revoke POST
    /staff-activity GET
    /staff-activity/:user_id/log GET
    /staff/:id PATCH`,
  'owner, manager': `
    /accessories/:id PATCH DELETE
    /accessories/:id/adjust POST
    /accessories/:id/batches GET
    /accessories/:id/movements/:movement_id/undo POST
    /accessories/bulk-price POST
    /balances GET
    /bulk/export/:kind GET
    /bulk/import/:kind POST
    /bulk/imports GET
    /bulk/imports/:id/undo POST
    /bulk/preview/:kind POST
    /bulk/progress GET
    /bulk/template/:kind GET
    /catalogue/brands/:id PATCH DELETE
    /catalogue/colours/:id PATCH DELETE
    /catalogue/models/:id PATCH DELETE
    /catalogue/storages/:id PATCH DELETE
    /delete-check/exchange/:id GET
    /delete-check/purchase/:id GET
    /delete-check/repair/:id GET
    /devices/:id/cancel-opening POST
    /devices/:id/correct-imei POST
    /devices/:id/turned-up POST
    /devices/:id/use-for-parts POST
    /devices/from-item/:id POST
    /devices/opening-stock POST
    /exchanges/:id/void POST
    /expenses/:id PUT
    /expenses/:id/void POST
    /exports/forecast GET
    /exports/general-ledger GET
    /exports/parties GET
    /exports/parties/:id/journey GET
    /exports/profit-loss GET
    /exports/stock-ageing GET
    /exports/top-sellers GET
    /installments/:id/cancel POST
    /ledger/accounts/:id/book GET
    /ledger/groups/:id/reverse POST
    /ledger/opening-balances/:id/undo POST
    /ledger/parties/:id/opening-balance POST
    /ledger/parties/:id/opening-balances GET
    /ledger/transfers GET POST
    /loans/:id/cancel POST
    /parties/:id DELETE
    /payments/:id PUT
    /payments/:id/void POST
    /purchases/:id/paid POST GET
    /purchases/:id/party POST
    /purchases/:id/replace POST
    /purchases/:id/void POST
    /purchases/cost POST
    /repairs/:id/cancel POST
    /repairs/:id/reopen POST
    /repairs/report GET
    /reports/balance-sheet GET
    /reports/chart-of-accounts GET
    /reports/forecast GET
    /reports/general-ledger GET
    /reports/price-changes GET
    /reports/profit-loss GET
    /reports/trial-balance GET
    /returns/:id PATCH
    /returns/:id/replace POST
    /returns/:id/replace/preview POST
    /returns/:id/void POST
    /returns/:id/void-preview GET
    /sales/:id/customer POST
    /sales/:id/replace POST
    /sales/:id/void POST
    /shop-audit/parties/:id/journey GET
    /shop-audit/purchases GET
    /transfers POST
    /transfers/:id/undo POST`,
  'owner, manager, salesman': `
    /accessories/:id/variants POST`,
  staff: `
    /accessories GET POST
    /accessories/:id GET
    /accessories/:id/price GET
    /accessories/:id/reservations GET
    /accessories/:id/reserve POST
    /accessories/:id/timeline GET
    /accessories/:id/variants GET
    /accessories/categories GET
    /accessories/library GET
    /accessories/options GET
    /accessories/pending GET
    /accessories/pending/:id/deliver POST
    /accessories/reports/dead-stock GET
    /accessories/reports/low-stock GET
    /accessories/reports/movers GET
    /accessories/reports/profit GET
    /accessories/reports/suppliers GET
    /accessories/reports/valuation GET
    /accessories/reservations/:id/release POST
    /accessories/similar GET
    /accessories/with-variants POST
    /ai/chat POST
    /ai/read-photo POST
    /ai/status GET
    /attendance/check-in POST
    /attendance/check-out POST
    /attendance/today GET
    /auth/link POST
    /barcodes/count POST
    /barcodes/lookup GET
    /catalogue/brands GET POST
    /catalogue/colours GET POST
    /catalogue/models GET POST
    /catalogue/storages GET POST
    /credentials/history GET
    /delete-check/expense/:id GET
    /delete-check/lending/:id GET
    /delete-check/payment/:id GET
    /delete-check/purchaseReturn/:id GET
    /delete-check/sale/:id GET
    /delete-check/saleReturn/:id GET
    /devices GET
    /devices/:id GET PATCH
    /devices/:id/events POST
    /devices/:id/history GET
    /devices/:id/lock-check POST
    /devices/:id/money GET
    /devices/:id/pta-check POST
    /devices/:id/release POST
    /devices/:id/reserve POST
    /devices/:id/sheet GET
    /devices/:id/verification GET PUT
    /devices/:id/verification/declaration GET
    /devices/:id/verification/override POST
    /devices/imei/:number GET
    /devices/model-specs/:id GET
    /devices/options GET
    /devices/price-hint GET
    /devices/reclassify/apply POST
    /devices/reclassify/preview POST
    /devices/sheet-options GET
    /devices/stock-status GET
    /exchanges POST
    /expenses GET POST
    /expenses/categories GET
    /expenses/categories/:id PATCH DELETE
    /expenses/day-close POST
    /expenses/day-close/preview GET
    /exports/day GET
    /exports/devices/:id/history GET
    /exports/expenses GET
    /exports/khata GET
    /exports/parties/:id/ledger GET
    /exports/parties/:id/statement GET
    /exports/purchases GET
    /exports/sales GET
    /exports/stock GET
    /exports/stock-cost GET
    /exports/stock-summary GET
    /exports/stock-tally GET
    /fbr/invoice/:id GET
    /fbr/submissions/:id/send POST
    /files POST
    /files/* GET
    /installments GET
    /installments/:id GET
    /installments/:id/collect POST
    /installments/:id/remind POST
    /invoices GET
    /labels/devices GET
    /labels/items GET
    /labels/repairs GET
    /ledger/accounts GET
    /ledger/parties/:id/statement GET
    /loans GET POST
    /loans/:id/return POST
    /loans/:id/sell POST
    /notifications GET
    /notifications/:id GET
    /notifications/:id/mark-sent POST
    /notifications/provider GET
    /notifications/reminders GET POST
    /parties GET POST
    /parties/:id GET PATCH
    /parties/:id/units GET
    /parties/:id/units/due GET
    /parties/:id/units/rows GET
    /parties/by-phone/:phone GET
    /payments GET POST
    /payments/:id/due-date PATCH
    /payments/:id/receipt GET
    /payments/lending/:party_id GET
    /payments/lending/:party_id/remind POST
    /payments/settle/:party_id POST
    /purchases GET POST
    /purchases/:id GET
    /repairs GET POST
    /repairs/:id GET PATCH
    /repairs/:id/deliver POST
    /repairs/:id/job-sheet GET
    /repairs/:id/lab POST
    /repairs/:id/lab/:trip_id/back POST
    /repairs/:id/lab/:trip_id/cancel POST
    /repairs/:id/parts PUT
    /repairs/:id/status POST
    /repairs/fault-codes GET
    /repairs/labs GET
    /repairs/labs/:id GET
    /repairs/labs/report GET
    /repairs/technicians GET
    /reports/dashboard GET
    /reports/day GET
    /reports/overview GET
    /reports/overview/export GET
    /reports/stock-ageing GET
    /reports/stock-by-type GET
    /reports/stock-summary GET
    /reports/top-sellers GET
    /reports/trends GET
    /returns/:id GET
    /returns/purchase POST
    /returns/purchase/preview POST
    /returns/report GET
    /returns/sale POST
    /returns/sale/preview POST
    /returns/sold GET
    /sales GET POST
    /sales/:id GET
    /sales/:id/receipt GET
    /sales/held GET POST
    /sales/held/:id DELETE
    /shop-audit/cash GET
    /shop-audit/expenses GET
    /shop-audit/international GET
    /shop-audit/inventory GET
    /shop-audit/inventory/ageing GET
    /shop-audit/invoices GET
    /shop-audit/lending GET
    /shop-audit/overview GET
    /shop-audit/period GET
    /shop-audit/pnl GET
    /shop-audit/products GET
    /shop-audit/rankings GET
    /shop-audit/reconcile GET
    /shop-audit/repairs GET
    /shop-audit/report GET
    /shop-audit/returns GET
    /shop-audit/sales GET
    /shop-audit/staff GET
    /shop-audit/tax GET
    /shop-audit/udhaar GET
    /shop-audit/verification GET
    /shops/current GET
    /staff-access/stock_tally GET
    /staff-access/stock_tally/request POST
    /transfers GET
    /transfers/:id GET
    /transfers/branches GET`,
}
