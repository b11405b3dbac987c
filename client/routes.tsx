import { Suspense, useEffect } from 'react'
import { Navigate, Outlet, type RouteObject, useLocation, useRoutes } from 'react-router'
import { landingTopics, topicPaths } from '../contract/site-pages.ts'
import { useSession, useTradeLines } from './foundation/connection/session.ts'
import { LoginPage } from './foundation/signin/LoginPage.tsx'
import { SignupPage } from './foundation/signin/SignupPage.tsx'
import { lazyPage, loadEverything } from './lazyPage.tsx'
import { PageSpinner, screensOf } from './screens.tsx'
import { useScrollPlaces } from './scrollPlaces.ts'
import { LandingPage } from './site/landing/LandingPage.tsx'

// By itself: a customer who scans his bill loads none of the shop's screens.
const BillCheckPage = screensOf(() => import('./trade/bills/BillCheckPage.tsx'), { ahead: false })(
  'BillCheckPage',
)
const RepairStatusPage = screensOf(() => import('./repairs/link/RepairStatusPage.tsx'), { ahead: false })(
  'RepairStatusPage',
)

const guides = screensOf(() => import('./site/guides/pages.ts'))
const PrinterGuidePage = guides('PrinterGuidePage')
const FbrGuidePage = guides('FbrGuidePage')

/** Every address of the app. Who may see what is decided by the screens and the server, not here. */
const routeTable: RouteObject[] = [
  {
    element: <AuthRouteGuard />,
    children: [
      { path: '/login', element: <LoginPage /> },
      { path: '/signup', element: <SignupPage /> },
    ],
  },
  {
    element: <AppRouteGuard />,
    children: [
      {
        element: lazyPage('Shell'),
        children: [
          { path: '/', element: lazyPage('HomePage') },
          { path: '/sale/new', element: lazyPage('SaleWizard') },
          { path: '/stock/:id/verify', element: lazyPage('VerifyPage') },
          { path: '/purchase/new', element: lazyPage('PurchaseWizard') },
          { path: '/return/new', element: lazyPage('ReturnWizard') },
          { path: '/returns', element: lazyPage('ReturnsPage') },
          { path: '/purchases', element: lazyPage('PurchasesPage') },
          { path: '/purchases/:id', element: lazyPage('PurchaseDetailPage') },
          { path: '/whatsapp', element: lazyPage('WhatsAppPage') },
          { path: '/parties', element: lazyPage('PartiesPage') },
          { path: '/parties/:id', element: lazyPage('PartyDetailPage') },
          { path: '/assistant', element: lazyPage('AssistantPage') },
          { path: '/transfers', element: lazyPage('TransfersPage') },
          { path: '/transfers/new', element: lazyPage('TransferNewPage') },
          { path: '/transfers/:id', element: lazyPage('TransferDetailPage') },
          { path: '/stock/count', element: lazyPage('StockCountPage') },
          { path: '/stock/:id', element: lazyPage('DeviceDetailPage') },
          { path: '/audit/lending', element: lazyPage('AuditLendingPage') },
          { path: '/audit/staff', element: lazyPage('AuditStaffPage') },
          { path: '/audit/security', element: lazyPage('AuditSecurityPage') },
          { path: '/audit/reports', element: lazyPage('AuditReportCenterPage') },
          { path: '/reports', element: lazyPage('ReportsHome') },
          { path: '/reports/ledger', element: lazyPage('GeneralLedgerPage') },
          { path: '/accounts', element: lazyPage('AccountsPage') },
          { path: '/audit/people', element: lazyPage('AuditPartiesPage') },
          { path: '/audit/udhaar', element: lazyPage('AuditUdhaarPage') },
          { path: '/audit/products', element: lazyPage('AuditProductsPage') },
          { path: '/audit/bills', element: lazyPage('AuditInvoicePage') },
          { path: '/overview', element: lazyPage('OverviewPage') },
          { path: '/hisaab', element: lazyPage('DayReportPage') },
          { path: '/repairs', element: lazyPage('RepairsPage') },
          { path: '/repairs/new', element: lazyPage('NewRepairPage') },
          { path: '/repairs/labs', element: lazyPage('LabsPage') },
          { path: '/repairs/labs/:id', element: lazyPage('LabDetailPage') },
          { path: '/repairs/:id', element: lazyPage('RepairDetailPage') },
          { path: '/audit/finance', element: lazyPage('AuditFinancePage') },
          { path: '/audit', element: lazyPage('AuditOverviewPage') },
          { path: '/audit/repairs', element: lazyPage('AuditRepairsPage') },
          { path: '/audit/returns', element: lazyPage('AuditReturnsPage') },
          { path: '/audit/sales', element: lazyPage('AuditTradePage') },
          { path: '/khata', element: lazyPage('KhataPage') },
          { path: '/khata/reminders', element: lazyPage('RemindersPage') },
          { path: '/installments', element: lazyPage('InstallmentsPage') },
          { path: '/installments/:id', element: lazyPage('InstallmentDetailPage') },
          { path: '/invoices', element: lazyPage('InvoicesPage') },
          { path: '/sale', element: lazyPage('SalesPage') },
          { path: '/sales', element: lazyPage('SalesPage') },
          { path: '/sales/:id', element: lazyPage('SaleDetailPage') },
          { path: '/balances', element: lazyPage('BalancesPage') },
          { path: '/payments', element: lazyPage('PaymentsPage') },
          { path: '/expenses', element: lazyPage('ExpensesPage') },
          {
            element: <DevicesGuard />,
            children: [
              { path: '/stock', element: lazyPage('StockPage') },
              { path: '/stock/summary', element: lazyPage('StockSummaryPage') },
              { path: '/stock/opening', element: lazyPage('OpeningStockPage') },
              { path: '/exchange/new', element: lazyPage('ExchangeWizard') },
              { path: '/loans', element: lazyPage('LoansPage') },
              { path: '/audit/stock', element: lazyPage('AuditInventoryPage') },
            ],
          },
          {
            element: <AccessoriesGuard />,
            children: [
              { path: '/accessories', element: lazyPage('AccessoriesPage') },
              { path: '/accessories/reports', element: lazyPage('AccessoryReportsPage') },
              { path: '/accessories/:id', element: lazyPage('AccessoryDetailPage') },
            ],
          },
          { path: '/more/cash', element: lazyPage('CashAccountsPage') },
          { path: '/more', element: lazyPage('MorePage') },
          { path: '/more/settings', element: lazyPage('SettingsPage') },
          { path: '/more/appearance', element: lazyPage('AppearancePage') },
          { path: '/more/bulk', element: lazyPage('BulkPage') },
          { path: '/more/catalogue', element: lazyPage('CataloguePage') },
          { path: '/more/credentials', element: lazyPage('CredentialHistoryPage') },
          { path: '/more/staff', element: lazyPage('StaffPage') },
          { path: '/more/logins', element: lazyPage('LoginActivityPage') },
          { path: '/more/security', element: lazyPage('LoginSecurityPage') },
          { path: '/more/notifications', element: lazyPage('NotificationsPage') },
        ],
      },
    ],
  },
  {
    path: '/control',
    element: <Suspense fallback={<PageSpinner />}>{lazyPage('ControlShell')}</Suspense>,
    children: [
      { index: true, element: lazyPage('AdminPage') },
      { path: 'business', element: lazyPage('ProviderPage') },
    ],
  },
  { path: '/welcome', element: <LandingPage /> },
  ...landingTopics.map((topic) => ({ path: topicPaths[topic], element: <LandingPage topic={topic} /> })),
  { path: '/printer-guide', element: <PrinterGuidePage /> },
  { path: '/fbr-guide', element: <FbrGuidePage /> },
  { path: '/b/:token', element: <BillCheckPage /> },
  { path: '/r/:token', element: <RepairStatusPage /> },
  { path: '/admin', element: <Navigate to="/control" replace /> },
  { path: '/admin/business', element: <Navigate to="/control/business" replace /> },
  { path: '*', element: <Navigate to="/" replace /> },
]

export function Screens() {
  useScrollPlaces()
  return useRoutes(routeTable)
}

/** Signing out anywhere, also in another tab, leads away from these screens at once. */
function AppRouteGuard() {
  const isSignedIn = useSession((session) => session.accessToken !== null)
  const userId = useSession((session) => session.me?.user.id)
  const { pathname } = useLocation()
  useEffect(() => {
    // The first screen and its figures go before.
    const start = setTimeout(loadEverything, 5_000)
    return () => clearTimeout(start)
  }, [])
  if (!isSignedIn) return <Navigate to={pathname === '/' ? '/welcome' : '/login'} replace />
  return (
    // Another user gets screens of his own: nothing of the last one's stays in them.
    <Suspense key={userId} fallback={<PageSpinner />}>
      <Outlet />
    </Suspense>
  )
}

/**
 * A shop without phones and laptops finds its stock among the accessories. The count stays, which takes items too, and a
 * unit's own page, to which old bills lead.
 */
function DevicesGuard() {
  const { search } = useLocation()
  return useTradeLines().devices ? <Outlet /> : <Navigate to={`/accessories${search}`} replace />
}

function AccessoriesGuard() {
  return useTradeLines().accessories ? <Outlet /> : <Navigate to="/" replace />
}

/** The sign-in screens only fill the session; this takes the user on. */
function AuthRouteGuard() {
  const isSignedIn = useSession((session) => session.accessToken !== null)
  useEffect(loadAtFirstTouch, [])
  return isSignedIn ? <Navigate to={placeAfterSignIn()} replace /> : <Outlet />
}

/** The screens behind the sign-in arrive while he types. */
function loadAtFirstTouch() {
  const stop = new AbortController()
  const load = () => {
    stop.abort()
    void loadEverything()
  }
  for (const event of ['pointerdown', 'input']) window.addEventListener(event, load, stop)
  return () => stop.abort()
}

/** The control room remembers where it was opened before it asked for a sign-in. */
function placeAfterSignIn(): string {
  try {
    const next = sessionStorage.getItem('veltora.next')
    if (next?.startsWith('/control')) return next
  } catch {
    // Without storage nothing was remembered.
  }
  return '/'
}
