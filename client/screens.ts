import type { ComponentType } from 'react'
import { landingPaths } from '../contract/site/pages.ts'
import { importWithRetry } from './foundation/connection/importWithRetry.ts'

/** The screens of a subject come in one file: nobody waits for those that he did not open. */
const files = {
  frame: () => import('./foundation/pages.ts'),
  parties: () => import('./parties/pages.ts'),
  trade: () => import('./trade/pages.ts'),
  // By itself: who sells has no message to read.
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
  // By itself: a customer who scans his bill loads none of the shop's screens.
  bill: () => import('./trade/bills/BillCheckPage.tsx'),
  repair: () => import('./repairs/link/RepairStatusPage.tsx'),
}
type Files = typeof files
export type ScreenFile = keyof Files
export type PageOf<File extends ScreenFile> = keyof Awaited<ReturnType<Files[File]>> & string
/** Addresses by the file that brings their screen, each with its name there. */
export type Screens = { [File in ScreenFile]?: Record<string, PageOf<File>> }

/** The addresses behind the sign-in. Who may see what is decided by the screens and the server, not here. */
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
    '/stock/opening': 'OpeningStockPage',
    '/stock/:id/verify': 'VerifyPage',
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
    '/stock/:id': 'DeviceDetailPage',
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

/** The software provider's own. */
export const controlScreens = {
  control: { '/control': 'AdminPage', '/control/business': 'ProviderPage' },
} satisfies Screens

/** For everybody. */
export const publicScreens = {
  site: Object.fromEntries(landingPaths.map((path) => [path, 'LandingPage'] as const)),
  guides: { '/printer-guide': 'PrinterGuidePage', '/fbr-guide': 'FbrGuidePage' },
  bill: { '/b/:token': 'BillCheckPage' },
  repair: { '/r/:token': 'RepairStatusPage' },
} satisfies Screens

/** As a list. */
export const listScreens = (screens: Screens) =>
  Object.entries(screens).flatMap(([file, pages]) =>
    Object.entries(pages).map(([path, page]) => ({ path, file: file as ScreenFile, page })),
  )

type PagesOfFile = Record<string, ComponentType>
const loaded = new Map<ScreenFile, PagesOfFile>()

export async function loadScreenFile(file: ScreenFile): Promise<PagesOfFile> {
  const pages = await importWithRetry<PagesOfFile>(files[file])
  loaded.set(file, pages)
  return pages
}

/** A screen whose file has come. */
export const findPage = (file: ScreenFile, page: string) => loaded.get(file)?.[page]

/** The file with the screen of an address. */
export function screenFileOf(address: string): ScreenFile | undefined {
  const all = [shopScreens, signInScreens, controlScreens, publicScreens].flatMap(listScreens)
  const fits = (path: string) => new RegExp(`^${path.replace(/:\w+/g, '[^/]+')}$`).test(address)
  return (all.find(({ path }) => path === address) ?? all.find(({ path }) => fits(path)))?.file
}
