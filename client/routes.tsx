import { Suspense, useEffect } from 'react'
import { Navigate, Outlet, type RouteObject, useLocation, useRoutes } from 'react-router'
import { landingTopics, topicPaths } from '../contract/site-pages.ts'
import { useFocusPlaces } from './focusPlaces.ts'
import { useHasGoods } from './foundation/connection/reads.ts'
import { useSession } from './foundation/connection/session.ts'
import { LoginPage } from './foundation/signin/LoginPage.tsx'
import { SignupPage } from './foundation/signin/SignupPage.tsx'
import { lazyPages, loadEverything, PageSpinner } from './lazyPage.tsx'
import { useScrollPlaces } from './scrollPlaces.ts'
import { LandingPage } from './site/landing/LandingPage.tsx'

const frame = lazyPages(() => import('./foundation/pages.ts'))
const parties = lazyPages(() => import('./parties/pages.ts'))
const trade = lazyPages(() => import('./trade/pages.ts'))
const stock = lazyPages(() => import('./stock/pages.ts'))
const accessories = lazyPages(() => import('./accessories/pages.ts'))
const reports = lazyPages(() => import('./reports/pages.ts'))
const repairs = lazyPages(() => import('./repairs/pages.ts'))
const settings = lazyPages(() => import('./settings/pages.ts'))
const guides = lazyPages(() => import('./site/guides/pages.ts'))
const control = lazyPages(() => import('./control/pages.ts'), { ahead: false })
// By itself: a customer who scans his bill loads none of the shop's screens.
const bill = lazyPages(() => import('./trade/bills/BillCheckPage.tsx'), { ahead: false })
const repair = lazyPages(() => import('./repairs/link/RepairStatusPage.tsx'), { ahead: false })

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
        element: frame('Shell'),
        children: [
          { path: '/', element: frame('HomePage') },
          { path: '/sale/new', element: trade('SaleWizard') },
          { path: '/stock/:id/verify', element: trade('VerifyPage') },
          { path: '/purchase/new', element: trade('PurchaseWizard') },
          { path: '/return/new', element: trade('ReturnWizard') },
          { path: '/returns', element: trade('ReturnsPage') },
          { path: '/purchases', element: trade('PurchasesPage') },
          { path: '/purchases/:id', element: trade('PurchaseDetailPage') },
          { path: '/whatsapp', element: trade('WhatsAppPage') },
          { path: '/parties', element: parties('PartiesPage') },
          { path: '/parties/:id', element: parties('PartyDetailPage') },
          { path: '/assistant', element: reports('AssistantPage') },
          { path: '/transfers', element: stock('TransfersPage') },
          { path: '/transfers/new', element: stock('TransferNewPage') },
          { path: '/transfers/:id', element: stock('TransferDetailPage') },
          { path: '/stock/count', element: stock('StockCountPage') },
          { path: '/stock/:id', element: stock('DeviceDetailPage') },
          { path: '/audit/lending', element: reports('AuditLendingPage') },
          { path: '/audit/staff', element: reports('AuditStaffPage') },
          { path: '/audit/security', element: reports('AuditSecurityPage') },
          { path: '/audit/reports', element: reports('AuditReportCenterPage') },
          { path: '/reports', element: reports('ReportsHome') },
          { path: '/reports/ledger', element: reports('GeneralLedgerPage') },
          { path: '/accounts', element: reports('AccountsPage') },
          { path: '/audit/people', element: reports('AuditPartiesPage') },
          { path: '/audit/udhaar', element: reports('AuditUdhaarPage') },
          { path: '/audit/products', element: reports('AuditProductsPage') },
          { path: '/audit/bills', element: reports('AuditInvoicePage') },
          { path: '/overview', element: reports('OverviewPage') },
          { path: '/hisaab', element: reports('DayReportPage') },
          { path: '/repairs', element: repairs('RepairsPage') },
          { path: '/repairs/new', element: repairs('NewRepairPage') },
          { path: '/repairs/labs', element: repairs('LabsPage') },
          { path: '/repairs/labs/:id', element: repairs('LabDetailPage') },
          { path: '/repairs/:id', element: repairs('RepairDetailPage') },
          { path: '/audit/finance', element: reports('AuditFinancePage') },
          { path: '/audit', element: reports('AuditOverviewPage') },
          { path: '/audit/repairs', element: reports('AuditRepairsPage') },
          { path: '/audit/returns', element: reports('AuditReturnsPage') },
          { path: '/audit/sales', element: reports('AuditTradePage') },
          { path: '/khata', element: parties('KhataPage') },
          { path: '/khata/reminders', element: parties('RemindersPage') },
          { path: '/installments', element: parties('InstallmentsPage') },
          { path: '/installments/:id', element: parties('InstallmentDetailPage') },
          { path: '/invoices', element: trade('InvoicesPage') },
          { path: '/sale', element: trade('SalesPage') },
          { path: '/sales', element: trade('SalesPage') },
          { path: '/sales/:id', element: trade('SaleDetailPage') },
          { path: '/balances', element: parties('BalancesPage') },
          { path: '/payments', element: parties('PaymentsPage') },
          { path: '/expenses', element: parties('ExpensesPage') },
          {
            element: <GoodsGuard line="devices" instead={() => '/accessories/reports?kind=value'} />,
            children: [
              { path: '/stock/summary', element: stock('StockSummaryPage') },
              { path: '/audit/stock', element: reports('AuditInventoryPage') },
            ],
          },
          {
            element: <GoodsGuard line="devices" instead={(search) => `/accessories${search}`} />,
            children: [
              { path: '/stock', element: stock('StockPage') },
              { path: '/stock/opening', element: trade('OpeningStockPage') },
              { path: '/exchange/new', element: trade('ExchangeWizard') },
              { path: '/loans', element: stock('LoansPage') },
            ],
          },
          {
            element: <GoodsGuard line="accessories" instead={() => '/'} />,
            children: [
              { path: '/accessories', element: accessories('AccessoriesPage') },
              { path: '/accessories/reports', element: accessories('AccessoryReportsPage') },
              { path: '/accessories/:id', element: accessories('AccessoryDetailPage') },
            ],
          },
          { path: '/more/cash', element: parties('CashAccountsPage') },
          { path: '/more', element: settings('MorePage') },
          { path: '/more/settings', element: settings('SettingsPage') },
          { path: '/more/appearance', element: settings('AppearancePage') },
          { path: '/more/bulk', element: settings('BulkPage') },
          { path: '/more/catalogue', element: settings('CataloguePage') },
          { path: '/more/credentials', element: settings('CredentialHistoryPage') },
          { path: '/more/staff', element: settings('StaffPage') },
          { path: '/more/logins', element: settings('LoginActivityPage') },
          { path: '/more/security', element: settings('LoginSecurityPage') },
          { path: '/more/notifications', element: settings('NotificationsPage') },
        ],
      },
    ],
  },
  {
    path: '/control',
    element: control('ControlShell'),
    children: [
      { index: true, element: control('AdminPage') },
      { path: 'business', element: control('ProviderPage') },
    ],
  },
  { path: '/welcome', element: <LandingPage /> },
  ...landingTopics.map((topic) => ({ path: topicPaths[topic], element: <LandingPage topic={topic} /> })),
  { path: '/printer-guide', element: guides('PrinterGuidePage') },
  { path: '/fbr-guide', element: guides('FbrGuidePage') },
  { path: '/b/:token', element: bill('BillCheckPage') },
  { path: '/r/:token', element: repair('RepairStatusPage') },
  { path: '/admin', element: <Navigate to="/control" replace /> },
  { path: '/admin/business', element: <Navigate to="/control/business" replace /> },
  { path: '*', element: <Navigate to="/" replace /> },
]

export function Screens() {
  useScrollPlaces()
  useFocusPlaces()
  return useRoutes(routeTable)
}

/** Signing out anywhere, also in another tab, leads away from these screens at once. */
function AppRouteGuard() {
  const isSignedIn = useSession((session) => session.accessToken !== null)
  const userId = useSession((session) => session.me?.user.id)
  const { pathname } = useLocation()
  useEffect(() => {
    const leaving = new AbortController()
    // The first screen and its figures go before.
    const start = setTimeout(() => loadEverything(leaving.signal), 5_000)
    return () => {
      clearTimeout(start)
      leaving.abort()
    }
  }, [])
  if (!isSignedIn) return <Navigate to={pathname === '/' ? '/welcome' : '/login'} replace />
  return (
    // Another user gets screens of his own: nothing of the last one's stays in them.
    <Suspense key={userId} fallback={<PageSpinner />}>
      <Outlet />
    </Suspense>
  )
}

interface GuardProps {
  line: 'devices' | 'accessories'
  /** Gets the query of the address. */
  instead: (search: string) => string
}

/**
 * A shop without phones and laptops finds its stock among the accessories, and the reports on it among theirs. The count
 * stays, which takes items too, and a unit's own page, to which old bills lead.
 */
function GoodsGuard({ line, instead }: GuardProps) {
  const { search } = useLocation()
  const has = useHasGoods(line)
  if (has === undefined) return <PageSpinner />
  return has ? <Outlet /> : <Navigate to={instead(search)} replace />
}

/** The sign-in screens only fill the session; this takes the user on. */
function AuthRouteGuard() {
  const isSignedIn = useSession((session) => session.accessToken !== null)
  useEffect(loadAtFirstTouch, [])
  return isSignedIn ? <Navigate to={placeAfterSignIn()} replace /> : <Outlet />
}

/** The screens behind the sign-in arrive while he types. */
function loadAtFirstTouch() {
  const done = new AbortController()
  const load = () => {
    done.abort()
    void loadEverything()
  }
  for (const event of ['pointerdown', 'input']) window.addEventListener(event, load, { signal: done.signal })
  return () => done.abort()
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
