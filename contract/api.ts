import { itemChangesApi } from './accessories/changes.ts'
import { itemsApi } from './accessories/items.ts'
import { variantsApi } from './accessories/variants.ts'
import type { RouteContract } from './answers.ts'
import { bulkApi } from './bulk.ts'
import { catalogueApi } from './catalogue.ts'
import { controlApi } from './control.ts'
import { documentsApi } from './documents.ts'
import { accountsApi } from './money/accounts.ts'
import { expensesApi } from './money/expenses.ts'
import { paymentsApi } from './money/payments.ts'
import { partiesApi } from './parties.ts'
import { labsApi } from './repairs/labs.ts'
import { repairsApi } from './repairs/repairs.ts'
import { assistantApi } from './reports/assistant.ts'
import { auditBillsApi } from './reports/audit-bills.ts'
import { auditFinanceApi } from './reports/audit-finance.ts'
import { auditGoodsApi } from './reports/audit-goods.ts'
import { auditLendingApi } from './reports/audit-lending.ts'
import { auditOverviewApi } from './reports/audit-overview.ts'
import { auditPeopleApi } from './reports/audit-people.ts'
import { auditRepairsApi } from './reports/audit-repairs.ts'
import { auditReportApi } from './reports/audit-report.ts'
import { auditStaffApi } from './reports/audit-staff.ts'
import { auditTradeApi } from './reports/audit-trade.ts'
import { barcodesApi } from './reports/barcodes.ts'
import { booksApi } from './reports/books.ts'
import { booksChecksApi } from './reports/checks.ts'
import { dashboardApi } from './reports/dashboard.ts'
import { dayApi } from './reports/day.ts'
import { invoicesApi } from './reports/invoices.ts'
import { itemReportsApi } from './reports/items.ts'
import { overviewApi } from './reports/overview.ts'
import { partyReportsApi } from './reports/parties.ts'
import { periodsApi } from './reports/periods.ts'
import { staffActivityApi } from './reports/staff-activity.ts'
import { reportTabsApi } from './reports/tabs.ts'
import { settingsApi } from './settings/changes.ts'
import { labelSettingsApi } from './settings/labels.ts'
import { messagesApi } from './settings/messages.ts'
import { siteApi } from './site/site.ts'
import { deviceChangesApi } from './stock/changes.ts'
import { checksApi } from './stock/checks.ts'
import { devicesApi } from './stock/devices.ts'
import { fromItemsApi } from './stock/from-items.ts'
import { idCheckApi } from './stock/id-check.ts'
import { loansApi } from './stock/loans.ts'
import { reservationsApi } from './stock/reservations.ts'
import { shelfApi } from './stock/shelf.ts'
import { transfersApi } from './stock/transfers.ts'
import { unitPageApi } from './stock/unit-page.ts'
import { billsApi } from './trade/bills.ts'
import { exchangesApi } from './trade/exchanges.ts'
import { heldSalesApi } from './trade/held-sales.ts'
import { installmentsApi } from './trade/installments.ts'
import { purchaseCorrectionsApi } from './trade/purchase-corrections.ts'
import { purchasesApi } from './trade/purchases.ts'
import { returnsApi } from './trade/returns.ts'
import { salesApi } from './trade/sales.ts'
import { taxAuthorityApi } from './trade/tax-authority.ts'
import { attendanceApi } from './users/attendance.ts'
import { securityApi } from './users/security.ts'
import { signingInApi } from './users/signing-in.ts'
import { staffApi } from './users/staff.ts'
import { usersApi } from './users/users.ts'

/**
 * All routes below `/api/v1`, with their requests and answers. The type check refuses any other route on the server, and any
 * other request on a screen (`paths.ts`).
 */
export const api = {
  ...documentsApi,
  ...usersApi,
  ...signingInApi,
  ...staffApi,
  ...staffActivityApi,
  ...partiesApi,
  ...catalogueApi,
  ...settingsApi,
  ...labelSettingsApi,
  ...messagesApi,
  ...paymentsApi,
  ...accountsApi,
  ...expensesApi,
  ...itemsApi,
  ...variantsApi,
  ...itemChangesApi,
  ...itemReportsApi,
  ...reservationsApi,
  ...fromItemsApi,
  ...deviceChangesApi,
  ...unitPageApi,
  ...devicesApi,
  ...checksApi,
  ...shelfApi,
  ...idCheckApi,
  ...purchasesApi,
  ...purchaseCorrectionsApi,
  ...salesApi,
  ...heldSalesApi,
  ...billsApi,
  ...installmentsApi,
  ...taxAuthorityApi,
  ...invoicesApi,
  ...returnsApi,
  ...exchangesApi,
  ...barcodesApi,
  ...reportTabsApi,
  ...booksApi,
  ...overviewApi,
  ...partyReportsApi,
  ...dashboardApi,
  ...periodsApi,
  ...booksChecksApi,
  ...loansApi,
  ...transfersApi,
  ...repairsApi,
  ...labsApi,
  ...dayApi,
  ...auditBillsApi,
  ...auditGoodsApi,
  ...auditPeopleApi,
  ...auditFinanceApi,
  ...auditRepairsApi,
  ...auditTradeApi,
  ...auditOverviewApi,
  ...auditReportApi,
  ...auditStaffApi,
  ...auditLendingApi,
  ...attendanceApi,
  ...securityApi,
  ...assistantApi,
  ...bulkApi,
  ...controlApi,
  ...siteApi,
} satisfies Record<string, RouteContract>

export type Api = typeof api
