import { screensOf } from './screens.tsx'

/*
 * Every screen but the sign-in: one module, loaded when the first of them is opened. The frame and the home screen come
 * with it, the screens of a subject in its own file: nobody waits for those that he did not open.
 */
export { HomePage } from './foundation/home/HomePage.tsx'
export { Shell } from './foundation/shell/Shell.tsx'

const parties = screensOf(() => import('./parties/pages.ts'))
export const BalancesPage = parties('BalancesPage')
export const CashAccountsPage = parties('CashAccountsPage')
export const ExpensesPage = parties('ExpensesPage')
export const InstallmentDetailPage = parties('InstallmentDetailPage')
export const InstallmentsPage = parties('InstallmentsPage')
export const KhataPage = parties('KhataPage')
export const PartiesPage = parties('PartiesPage')
export const PartyDetailPage = parties('PartyDetailPage')
export const PaymentsPage = parties('PaymentsPage')
export const RemindersPage = parties('RemindersPage')

const trade = screensOf(() => import('./trade/pages.ts'))
export const InvoicesPage = trade('InvoicesPage')
export const SaleDetailPage = trade('SaleDetailPage')
export const SalesPage = trade('SalesPage')
export const OpeningStockPage = trade('OpeningStockPage')
export const ExchangeWizard = trade('ExchangeWizard')
export const ReturnsPage = trade('ReturnsPage')
export const ReturnWizard = trade('ReturnWizard')
export const SaleWizard = trade('SaleWizard')

const stock = screensOf(() => import('./stock/pages.ts'))
export const LoansPage = stock('LoansPage')
export const TransferDetailPage = stock('TransferDetailPage')
export const TransferNewPage = stock('TransferNewPage')
export const TransfersPage = stock('TransfersPage')
export const DeviceDetailPage = stock('DeviceDetailPage')
export const StockCountPage = stock('StockCountPage')
export const StockPage = stock('StockPage')
export const StockSummaryPage = stock('StockSummaryPage')
export const PurchaseDetailPage = trade('PurchaseDetailPage')
export const PurchasesPage = trade('PurchasesPage')
export const PurchaseWizard = trade('PurchaseWizard')
export const WhatsAppPage = trade('WhatsAppPage')
export const VerifyPage = trade('VerifyPage')

const accessories = screensOf(() => import('./accessories/pages.ts'))
export const AccessoriesPage = accessories('AccessoriesPage')
export const AccessoryDetailPage = accessories('AccessoryDetailPage')
export const AccessoryReportsPage = accessories('AccessoryReportsPage')
const reports = screensOf(() => import('./reports/pages.ts'))
export const DayReportPage = reports('DayReportPage')

const repairs = screensOf(() => import('./repairs/pages.ts'))
export const LabDetailPage = repairs('LabDetailPage')
export const LabsPage = repairs('LabsPage')
export const NewRepairPage = repairs('NewRepairPage')
export const RepairDetailPage = repairs('RepairDetailPage')
export const RepairsPage = repairs('RepairsPage')

const settings = screensOf(() => import('./settings/pages.ts'))
export const AppearancePage = settings('AppearancePage')
export const CataloguePage = settings('CataloguePage')
export const CredentialHistoryPage = settings('CredentialHistoryPage')
export const MorePage = settings('MorePage')
export const StaffPage = settings('StaffPage')
export const LoginActivityPage = settings('LoginActivityPage')
export const LoginSecurityPage = settings('LoginSecurityPage')
export const NotificationsPage = settings('NotificationsPage')
export const SettingsPage = settings('SettingsPage')

const control = screensOf(() => import('./control/pages.ts'), { ahead: false })
export const AdminPage = control('AdminPage')
export const ControlShell = control('ControlShell')
export const ProviderPage = control('ProviderPage')
export const AssistantPage = reports('AssistantPage')
