import { type ReactNode, Suspense, useEffect } from 'react'
import { Navigate, Outlet, type RouteObject, useLocation, useRoutes } from 'react-router'
import { useFocusRestoration } from './focusRestoration.ts'
import { useHasGoods } from './foundation/connection/reads.ts'
import { useSession } from './foundation/connection/session.ts'
import { NewReleaseBar } from './foundation/shell/NewReleaseBar.tsx'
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

const itemsRedirect = { goods: 'devices', redirectPath: (search: string) => `/accessories${search}` } as const
const itemReportsRedirect = {
  goods: 'devices',
  redirectPath: () => '/accessories/reports?kind=value',
} as const
const homeRedirect = { goods: 'accessories', redirectPath: () => '/' } as const

/**
 * Redirects for shops that sell only some kinds of goods. For example, `/stock` leads to the accessories if the shop sells no
 * phones and laptops.
 */
const goodsGuards: Record<string, Omit<GuardProps, 'children'>> = {
  '/stock': itemsRedirect,
  '/stock/opening': itemsRedirect,
  '/exchange/new': itemsRedirect,
  '/loans': itemsRedirect,
  '/stock/summary': itemReportsRedirect,
  '/audit/stock': itemReportsRedirect,
  '/accessories': homeRedirect,
  '/accessories/reports': homeRedirect,
  '/accessories/:id': homeRedirect,
}

const createRoutes = (screens: ScreenTable): RouteObject[] =>
  listScreens(screens).map(({ path, file, page }) => {
    const guard = goodsGuards[path]
    const screen = lazyPage({ file, page })
    return { path, element: guard ? <GoodsGuard {...guard}>{screen}</GoodsGuard> : screen }
  })

const routeTable: RouteObject[] = [
  { element: <AuthRouteGuard />, children: createRoutes(signInScreens) },
  {
    element: <AppRouteGuard />,
    children: [{ element: lazyPage({ file: 'frame', page: 'Shell' }), children: createRoutes(shopScreens) }],
  },
  { element: lazyPage({ file: 'control', page: 'ControlShell' }), children: createRoutes(controlScreens) },
  ...createRoutes(publicScreens),
  { path: '/admin', element: <Navigate to="/control" replace /> },
  { path: '/admin/business', element: <Navigate to="/control/business" replace /> },
  { path: '*', element: <Navigate to="/" replace /> },
]

export function Screens() {
  useScrollRestoration()
  useFocusRestoration()
  return (
    <>
      <NewReleaseBar />
      {useRoutes(routeTable)}
    </>
  )
}

/** Protects the pages that need a signed-in user. Signing out, even in another tab, leaves them immediately. */
function AppRouteGuard() {
  const isSignedIn = useSession((session) => session.accessToken !== null)
  const userId = useSession((session) => session.me?.user.id)
  const { pathname } = useLocation()
  useEffect(() => {
    const controller = new AbortController()
    // Wait before preloading the app, so that it doesn't slow down the first page.
    const timer = setTimeout(() => preloadApp(controller.signal), 5_000)
    return () => {
      clearTimeout(timer)
      controller.abort()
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
  goods: 'devices' | 'accessories'
  /** Returns the URL to redirect to. `search` is the query string of the present one. */
  redirectPath: (search: string) => string
}

/** Opens the page only if the shop sells these goods. Otherwise redirects to another page. */
function GoodsGuard({ children, goods, redirectPath }: GuardProps) {
  const { search } = useLocation()
  const hasGoods = useHasGoods(goods)
  if (hasGoods === undefined) return <PageSpinner />
  return hasGoods ? children : <Navigate to={redirectPath(search)} replace />
}

/** Leaves the sign-in pages once the user is signed in. */
function AuthRouteGuard() {
  const isSignedIn = useSession((session) => session.accessToken !== null)
  useEffect(preloadOnFirstInput, [])
  return isSignedIn ? <Navigate to={pathAfterSignIn()} replace /> : <Outlet />
}

/** Loads the other pages while the user is typing his password. */
function preloadOnFirstInput() {
  const controller = new AbortController()
  const startPreload = () => {
    controller.abort()
    void preloadApp()
  }
  for (const event of ['pointerdown', 'input'])
    window.addEventListener(event, startPreload, { signal: controller.signal })
  return () => controller.abort()
}

/** Returns the page to open after signing in: the provider's page that the user wanted to open before, or the home screen. */
function pathAfterSignIn(): string {
  try {
    const storedPath = sessionStorage.getItem('veltora.next')
    if (storedPath?.startsWith('/control')) return storedPath
  } catch {
    // Session storage may be blocked. Then nothing was stored either.
  }
  return '/'
}
