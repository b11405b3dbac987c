import { type ReactNode, Suspense, useEffect } from 'react'
import { Navigate, Outlet, type RouteObject, useLocation, useRoutes } from 'react-router'
import { useFocusRestoration } from './focusRestoration.ts'
import { useHasGoods } from './foundation/connection/reads.ts'
import { useSession } from './foundation/connection/session.ts'
import { lazyPage, PageSpinner, preloadApp } from './lazyPage.tsx'
import {
  controlScreens,
  listScreens,
  publicScreens,
  type Screens as ScreenTable,
  shopScreens,
  signInScreens,
} from './screens.ts'
import { useScrollRestoration } from './scrollRestoration.ts'

const toItems = { line: 'devices', instead: (search: string) => `/accessories${search}` } as const
const toItemReports = { line: 'devices', instead: () => '/accessories/reports?kind=value' } as const
const toHome = { line: 'accessories', instead: () => '/' } as const

/**
 * A shop without phones and laptops finds its stock among the accessories, and the reports on it among theirs. The count
 * stays, which takes items too, and a unit's own page, to which old bills lead.
 */
const goodsGuards: Record<string, Omit<GuardProps, 'children'>> = {
  '/stock': toItems,
  '/stock/opening': toItems,
  '/exchange/new': toItems,
  '/loans': toItems,
  '/stock/summary': toItemReports,
  '/audit/stock': toItemReports,
  '/accessories': toHome,
  '/accessories/reports': toHome,
  '/accessories/:id': toHome,
}

const routesOf = (screens: ScreenTable): RouteObject[] =>
  listScreens(screens).map(({ path, file, page }) => {
    const guard = goodsGuards[path]
    const screen = lazyPage({ file, page })
    return { path, element: guard ? <GoodsGuard {...guard}>{screen}</GoodsGuard> : screen }
  })

const routeTable: RouteObject[] = [
  { element: <AuthRouteGuard />, children: routesOf(signInScreens) },
  {
    element: <AppRouteGuard />,
    children: [{ element: lazyPage({ file: 'frame', page: 'Shell' }), children: routesOf(shopScreens) }],
  },
  { element: lazyPage({ file: 'control', page: 'ControlShell' }), children: routesOf(controlScreens) },
  ...routesOf(publicScreens),
  { path: '/admin', element: <Navigate to="/control" replace /> },
  { path: '/admin/business', element: <Navigate to="/control/business" replace /> },
  { path: '*', element: <Navigate to="/" replace /> },
]

export function Screens() {
  useScrollRestoration()
  useFocusRestoration()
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
    const start = setTimeout(() => preloadApp(leaving.signal), 5_000)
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
  children: ReactNode
  line: 'devices' | 'accessories'
  /** Gets the query of the address. */
  instead: (search: string) => string
}

function GoodsGuard({ children, line, instead }: GuardProps) {
  const { search } = useLocation()
  const has = useHasGoods(line)
  if (has === undefined) return <PageSpinner />
  return has ? children : <Navigate to={instead(search)} replace />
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
    void preloadApp()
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
