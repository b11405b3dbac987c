/*
 * Ties the figures on the report pages to the fields of the server answers they come from. The
 * code is one table passed to `testFigures`: an entry names a page, the mock answers by route, and
 * a map from text on the screen to a field. Entries that share a page, such as profit and loss
 * with cash and bank, differ in their `url`, whose `tab` parameter selects the part to show, and
 * in the route that is answered. A report that gains a figure can be covered by adding a line to
 * its entry.
 */
import { CashAccount } from '../../contract/money/accounts.ts'
import { AuditCash, AuditPnl } from '../../contract/reports/audit-finance.ts'
import { AuditLending } from '../../contract/reports/audit-lending.ts'
import { AuditStaff } from '../../contract/reports/audit-staff.ts'
import { AuditPurchases, AuditSales } from '../../contract/reports/audit-trade.ts'
import { DashboardFigures } from '../../contract/reports/dashboard.ts'
import { DayReport } from '../../contract/reports/day.ts'
import { BusinessOverview } from '../../contract/reports/overview.ts'
import { aFullRecord } from '../testing/blank.ts'
import { testFigures } from '../testing/figures.ts'
import { AuditFinancePage } from './audit/finance/AuditFinancePage.tsx'
import { AuditLendingPage } from './audit/lending/AuditLendingPage.tsx'
import { AuditStaffPage } from './audit/staff/AuditStaffPage.tsx'
import { AuditTradePage } from './audit/trade/AuditTradePage.tsx'
import { AccountsPage } from './books/AccountsPage.tsx'
import { DayReportPage } from './day/DayReportPage.tsx'
import { OverviewPage } from './overview/OverviewPage.tsx'

// A key in `figures` is the text that runs up to the number, with neighbouring elements joined:
// `SalesView detailsTotalRs. ` is a heading, a link, a label and the currency. Rewording or
// reordering these elements therefore breaks the key. The value is a path into the answer, where a
// number is a position in a list: `0.balance` is the balance of the first account. The cash and
// bank accounts get balances of 20 and 300, so mixing them up would show. The day's hisaab lists
// the returns tiles, which that page shows only for amounts above zero, so its record needs
// non-zero figures.
testFigures({
  'the business overview': {
    page: <OverviewPage />,
    answers: { 'GET /reports/overview': aFullRecord(BusinessOverview, { show_cost: true }) },
    figures: {
      'SalesView detailsTotalRs. ': 'sales.total',
      'ProfitRs. ': 'sales.profit',
      'PurchasesView detailsTotalRs. ': 'purchases.total',
      'Phones bought': 'purchases.phones',
      'On udhaarRs. ': 'sales.credit',
      'ReceivedRs. ': 'payments.in.total',
      'Paid outRs. ': 'payments.out.total',
      'Udhaar given (udhaar diya)Rs. ': 'udhaar_given',
      'Udhaar collectedRs. ': 'udhaar_collected',
      'From customersRs. ': 'returns.sale.amount',
      'To suppliersRs. ': 'returns.purchase.amount',
      'Handed backRs. ': 'returns.sale.refund',
      'Cut kept by the shopRs. ': 'returns.sale.kept',
      'Customers and dealersView detailsCustomers': 'people.customers',
      ' newDealers': 'people.dealers',
      'To get (lene hain)Rs. ': 'dues.to_get',
      'To give (dene hain)Rs. ': 'dues.to_give',
    },
  },
  "the day's hisaab": {
    page: <DayReportPage />,
    answers: { 'GET /reports/day': aFullRecord(DayReport) },
    figures: {
      'Left in hand todayRs. ': 'cash_net',
      'Came in': 'money_in',
      'Went out': 'money_out',
      'Stock bought': 'went_out.stock',
      'Paid to people': 'went_out.paid_out',
      'Cash received': 'received.cash',
      'Given on udhaar (udhaar diya)': 'udhaar_given',
      Expense: 'expenses',
      'Given back on returns': 'returns_refunded',
      'Cut on returns': 'returns_kept',
      Profit: 'profit',
    },
  },
  'profit and loss': {
    page: <AuditFinancePage />,
    answers: { 'GET /shop-audit/pnl': aFullRecord(AuditPnl) },
    figures: {
      'Real profit (after expenses)-1%Rs. ': 'current.net_profit',
      'Before Rs. ': 'previous.net_profit',
      'Sales before discounts': 'current.gross_sales',
      'Discounts given− ': 'current.discounts',
      'Returned by customers− ': 'current.sales_returns',
      'Buying price of what was sold− ': 'current.cogs',
      'Profit on sales': 'current.gross_profit',
      'Expenses− ': 'current.operating_expenses',
      'Tax collected': 'current.tax_collected',
      'Owner took out (not an expense)': 'current.owner_drawing',
    },
  },
  'cash and bank': {
    page: <AuditFinancePage />,
    url: '/?tab=cash',
    answers: { 'GET /shop-audit/cash': aFullRecord(AuditCash) },
    figures: {
      TaxStart: 'opening',
      'Money in': 'in_total',
      'Money out': 'out_total',
      'Where money came from': 'in_total',
      'Where money went': 'out_total',
      'Now ': 'current',
      'CashStart ': 'accounts.0.opening',
      'moved between own accounts +': 'accounts.0.transfers_in',
      '· = ': 'by_kind.0.closing',
      'Khata payments by method: Cash +': 'payments_by_method.0.in',
    },
  },
  'the sales of the audit': {
    page: <AuditTradePage />,
    answers: { 'GET /shop-audit/sales': aFullRecord(AuditSales) },
    figures: {
      'Billed+1001%Rs. ': 'totals.billed',
      'Paid at the counterRs. ': 'totals.at_counter',
      'On creditRs. ': 'totals.on_credit',
      'bills · due ': 'totals.due',
      'Returned by customers ': 'totals.returned',
      'By employee': 'by_user.0.bills',
      'returns · Profit on sales ': 'by_user.0.profit',
      'By customer': 'by_party.0.bills',
      'Fully paid · due ': 'rows.0.due',
    },
  },
  'the purchases of the audit': {
    page: <AuditTradePage />,
    url: '/?tab=purchases',
    answers: { 'GET /shop-audit/purchases': aFullRecord(AuditPurchases) },
    figures: {
      'Bought+1001%Rs. ': 'totals.total',
      'Paid at purchaseRs. ': 'totals.at_counter',
      'On creditRs. ': 'totals.on_credit',
      'bills · still owed ': 'totals.owed',
      'phones · still owed ': 'by_party.0.owed',
      'Fully paid · still owed ': 'rows.0.owed',
    },
  },
  'the len-den of the audit': {
    page: <AuditLendingPage />,
    answers: { 'GET /shop-audit/lending': aFullRecord(AuditLending, { as_of: undefined }) },
    figures: {
      'People owe us (len-den)Rs. ': 'owed_to_shop.amount',
      'We owe people (len-den)Rs. ': 'shop_owes.amount',
      'Given in the period': 'totals.lent',
      'Taken in the period': 'totals.borrowed',
      'Adjusted against bills': 'totals.adjusted_on_bills',
      'Len-den by person—Given (de diye) ': 'people.0.lent',
      'Whole khata ': 'people.0.khata',
    },
  },
  'the staff of the audit': {
    page: <AuditStaffPage />,
    answers: { 'GET /shop-audit/staff': aFullRecord(AuditStaff) },
    figures: {
      'SoldRs. ': 'rows.0.sales.billed',
      'Discounts given': 'rows.0.sales.discount',
      'Profit on sales': 'rows.0.sales.profit',
      'On credit': 'rows.0.sales.on_credit',
      'Purchases ': 'rows.0.purchases.bills',
      'Payments in / out ': 'rows.0.payments.in_count',
      'Expenses ': 'rows.0.expenses.count',
    },
  },
  'the accounts': {
    page: <AccountsPage />,
    answers: {
      'GET /reports/dashboard': aFullRecord(DashboardFigures),
      'GET /ledger/accounts': [
        aFullRecord(CashAccount, { kind: 'cash', balance: 20 }),
        aFullRecord(CashAccount, { kind: 'bank', balance: 300 }),
      ],
    },
    figures: {
      'Cash in handRs. ': '0.balance',
      'Bank and walletsRs. ': '1.balance',
      'I will get (lene hain)Rs. ': 'receivable',
      'I have to give (dene hain)Rs. ': 'payable',
    },
  },
})
