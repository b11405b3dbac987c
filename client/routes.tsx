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
 * Redirects for shops that sell only some kinds of goods. For example, `/stock` leads to the accessories if the shop sells no
 * phones and laptops.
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

/** Protects the pages that need a signed-in user. Signing out, even in another tab, leaves them immediately. */
function AppRouteGuard() {
  const isSignedIn = useSession((session) => session.accessToken !== null)
  const userId = useSession((session) => session.me?.user.id)
  const { pathname } = useLocation()
  useEffect(() => {
    const leaving = new AbortController()
    // Wait before preloading the app, so that it doesn't slow down the first page.
    const start = setTimeout(() => preloadApp(leaving.signal), 5_000)
    return () => {
      clearTimeout(start)
      leaving.abort()
    }
  }, [])
  if (!isSignedIn) return <Navigate to={pathname === '/' ? '/welcome' : '/login'} replace />
  return (
    // The key creates all pages anew for another user, so that they keep nothing of the previous one.
    <Suspense key={userId} fallback={<PageSpinner />}>
      <Outlet />
    </Suspense>
  )
}

interface GuardProps {
  children: ReactNode
  line: 'devices' | 'accessories'
  /** Returns the URL to redirect to. `search` is the query string of the present one. */
  instead: (search: string) => string
}

function GoodsGuard({ children, line, instead }: GuardProps) {
  const { search } = useLocation()
  const has = useHasGoods(line)
  if (has === undefined) return <PageSpinner />
  return has ? children : <Navigate to={instead(search)} replace />
}

/** Leaves the sign-in pages once the user is signed in. */
function AuthRouteGuard() {
  const isSignedIn = useSession((session) => session.accessToken !== null)
  useEffect(loadAtFirstTouch, [])
  return isSignedIn ? <Navigate to={placeAfterSignIn()} replace /> : <Outlet />
}

/** Loads the other pages while the user is typing his password. */
function loadAtFirstTouch() {
  const done = new AbortController()
  const load = () => {
    done.abort()
    void preloadApp()
  }
  for (const event of ['pointerdown', 'input']) window.addEventListener(event, load, { signal: done.signal })
  return () => done.abort()
}

/** Returns the page to open after signing in: the provider's page that the user wanted to open before, or the home screen. */
function placeAfterSignIn(): string {
  try {
    const next = sessionStorage.getItem('veltora.next')
    if (next?.startsWith('/control')) return next
  } catch {
    // Session storage may be blocked. Then nothing was stored either.
  }
  return '/'
}
