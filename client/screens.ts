import type { ComponentType } from 'react'
import { landingPaths } from '../contract/site/pages.ts'
import { importWithRetry } from './foundation/connection/importWithRetry.ts'

/** The pages of each subject are bundled in one file, which is loaded when one of them is opened. */
const fileLoaders = {
  frame: () => import('./foundation/pages.ts'),
  parties: () => import('./parties/pages.ts'),
  trade: () => import('./trade/pages.ts'),
  // This page has a file of its own, because few users need it.
  messages: () => import('./trade/whatsapp/WhatsAppPage.tsx'),
  stock: () => import('./stock/pages.ts'),
  accessories: () => import('./accessories/pages.ts'),
  reports: () => import('./reports/pages.ts'),
  repairs: () => import('./repairs/pages.ts'),
  settings: () => import('./settings/pages.ts'),
  signin: () => import('./foundation/signin/pages.ts'),
  site: () => import('./site/landing/LandingPage.tsx'),
  guides: () => import('./site/guides/pages.ts'),
  control: () => import('./control/pages.ts'),
  // Customers open these two pages from a link. The pages have files of their own, so that a customer doesn't load the shop's
  // pages.
  bill: () => import('./trade/bills/BillCheckPage.tsx'),
  repair: () => import('./repairs/link/RepairStatusPage.tsx'),
}
type FileLoaders = typeof fileLoaders
export type ScreenFile = keyof FileLoaders
type PageName<File extends ScreenFile> = keyof Awaited<ReturnType<FileLoaders[File]>> & string
/** The paths of pages, grouped by the file that contains them. Each value is the name of the component in that file. */
export type Screens = { [File in ScreenFile]?: Record<string, PageName<File>> }

/** The pages behind the sign-in. Roles are checked by the pages themselves and by the server. */
export const shopScreens = {
  frame: { '/': 'HomePage' },
  trade: {
    '/sale/new': 'SaleWizard',
    '/sale': 'SalesPage',
    '/sales': 'SalesPage',
    '/sales/:id': 'SaleDetailPage',
    '/invoices': 'InvoicesPage',
    '/purchase/new': 'PurchaseWizard',
    '/purchases': 'PurchasesPage',
    '/purchases/:id': 'PurchaseDetailPage',
    '/return/new': 'ReturnWizard',
    '/returns': 'ReturnsPage',
    '/exchange/new': 'ExchangeWizard',
    '/transfers': 'TransfersPage',
    '/transfers/new': 'TransferNewPage',
    '/transfers/:id': 'TransferDetailPage',
  },
  messages: { '/whatsapp': 'WhatsAppPage' },
  parties: {
    '/parties': 'PartiesPage',
    '/parties/:id': 'PartyDetailPage',
    '/khata': 'KhataPage',
    '/khata/reminders': 'RemindersPage',
    '/installments': 'InstallmentsPage',
    '/installments/:id': 'InstallmentDetailPage',
    '/balances': 'BalancesPage',
    '/payments': 'PaymentsPage',
    '/expenses': 'ExpensesPage',
    '/more/cash': 'CashAccountsPage',
  },
  stock: {
    '/stock': 'StockPage',
    '/stock/summary': 'StockSummaryPage',
    '/stock/count': 'StockCountPage',
    '/stock/opening': 'OpeningStockPage',
    '/stock/:id': 'DeviceDetailPage',
    '/stock/:id/verify': 'VerifyPage',
    '/loans': 'LoansPage',
  },
  accessories: {
    '/accessories': 'AccessoriesPage',
    '/accessories/reports': 'AccessoryReportsPage',
    '/accessories/:id': 'AccessoryDetailPage',
  },
  repairs: {
    '/repairs': 'RepairsPage',
    '/repairs/new': 'NewRepairPage',
    '/repairs/labs': 'LabsPage',
    '/repairs/labs/:id': 'LabDetailPage',
    '/repairs/:id': 'RepairDetailPage',
  },
  reports: {
    '/overview': 'OverviewPage',
    '/hisaab': 'DayReportPage',
    '/assistant': 'AssistantPage',
    '/accounts': 'AccountsPage',
    '/reports': 'ReportsHome',
    '/reports/ledger': 'GeneralLedgerPage',
    '/audit': 'AuditOverviewPage',
    '/audit/bills': 'AuditInvoicePage',
    '/audit/finance': 'AuditFinancePage',
    '/audit/lending': 'AuditLendingPage',
    '/audit/people': 'AuditPartiesPage',
    '/audit/products': 'AuditProductsPage',
    '/audit/repairs': 'AuditRepairsPage',
    '/audit/reports': 'AuditReportCenterPage',
    '/audit/returns': 'AuditReturnsPage',
    '/audit/sales': 'AuditTradePage',
    '/audit/security': 'AuditSecurityPage',
    '/audit/staff': 'AuditStaffPage',
    '/audit/stock': 'AuditInventoryPage',
    '/audit/udhaar': 'AuditUdhaarPage',
  },
  settings: {
    '/more': 'MorePage',
    '/more/appearance': 'AppearancePage',
    '/more/bulk': 'BulkPage',
    '/more/catalogue': 'CataloguePage',
    '/more/credentials': 'CredentialHistoryPage',
    '/more/logins': 'LoginActivityPage',
    '/more/notifications': 'NotificationsPage',
    '/more/security': 'LoginSecurityPage',
    '/more/settings': 'SettingsPage',
    '/more/staff': 'StaffPage',
  },
} satisfies Screens

export const signInScreens = { signin: { '/login': 'LoginPage', '/signup': 'SignupPage' } } satisfies Screens

/** The provider's pages. */
export const controlScreens = {
  control: { '/control': 'AdminPage', '/control/business': 'ProviderPage' },
} satisfies Screens

/** Pages that need no sign-in. */
export const publicScreens = {
  site: Object.fromEntries(landingPaths.map((path) => [path, 'LandingPage'] as const)),
  guides: { '/printer-guide': 'PrinterGuidePage', '/fbr-guide': 'FbrGuidePage' },
  bill: { '/b/:token': 'BillCheckPage' },
  repair: { '/r/:token': 'RepairStatusPage' },
} satisfies Screens

/** Converts a table of screens into a list of paths, each with its file and component. */
export const listScreens = (screens: Screens) =>
  Object.entries(screens).flatMap(([file, pages]) =>
    Object.entries(pages).map(([path, page]) => ({ path, file: file as ScreenFile, page })),
  )

type PagesOfFile = Record<string, ComponentType>
const loadedFiles = new Map<ScreenFile, PagesOfFile>()

export async function loadScreenFile(file: ScreenFile): Promise<PagesOfFile> {
  const pages = await importWithRetry<PagesOfFile>(fileLoaders[file])
  loadedFiles.set(file, pages)
  return pages
}

/** Returns the component of a page if its file is loaded. */
export const findPage = (file: ScreenFile, page: string) => loadedFiles.get(file)?.[page]

export function findScreenFile(pathname: string): ScreenFile | undefined {
  const screens = [shopScreens, signInScreens, controlScreens, publicScreens].flatMap(listScreens)
  const matchesPathname = (path: string) => new RegExp(`^${path.replace(/:\w+/g, '[^/]+')}$`).test(pathname)
  return (screens.find(({ path }) => path === pathname) ?? screens.find(({ path }) => matchesPathname(path)))
    ?.file
}
