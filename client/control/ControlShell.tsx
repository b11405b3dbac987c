/*
 * Guards the control pages and draws their frame. Without an access token, the current path is
 * saved in `sessionStorage` and the user goes to the login page. With a token, a superuser gets
 * the tabs and the routed page, and other users get a refusal under the same header. A flag at
 * module level connects the sign-out button with the guard, so that a sign-out from here doesn't
 * save the page that was open.
 */
import { ChartNoAxesColumn, LogOut, ShieldCheck, Store } from 'lucide-react'
import { type ReactNode, useEffect } from 'react'
import { Link, Navigate, NavLink, Outlet, useLocation } from 'react-router'
import { useSession } from '../foundation/connection/session.ts'
import { ChipButton, DirChevron, Text } from '../foundation/kit/index.ts'
import { usePageTitle } from '../foundation/pageTitle.ts'
import { LanguageSwitch } from '../foundation/shell/LanguageSwitch.tsx'
import { languageNames, type TextValue } from '../foundation/text/translator.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'

/** True after the user has signed out here. The next sign-in then opens the home screen instead of the page that he left. */
let hasSignedOutInControl = false

/** The frame of the provider's own pages. They belong to no shop. */
export function ControlShell() {
  const { dir } = useUiLanguage()
  const { pathname } = useLocation()
  const accessToken = useSession((session) => session.accessToken)
  // The comparison with `true` makes a missing `me` count as "not a provider", so the tabs and the
  // routed page stay hidden until the user is known.
  const isProvider = useSession(({ me }) => me?.user.is_superuser === true)
  // Once there is a token, the saved page and the flag have served their purpose. Resetting the
  // flag matters for later: if the token is then lost without a sign-out here, the guard saves the
  // current page again.
  useEffect(() => {
    if (!accessToken) return
    hasSignedOutInControl = false
    rememberNextPage(null)
  }, [accessToken])

  if (!accessToken) {
    // Right after a sign-out, the path is still that of a control page. Without this check it
    // would be saved, and the next sign-in would lead back to it.
    if (!hasSignedOutInControl) rememberNextPage(pathname)
    // `replace` keeps the guarded page out of the browser history, so the back button doesn't run
    // into this redirect again.
    return <Navigate to="/login" replace />
  }
  return (
    <div dir={dir} data-testid="control-shell" className="min-h-dvh">
      <header className="border-b border-line bg-surface">
        <div className="mx-auto max-w-5xl space-y-3 px-4 py-3">
          <TopLine />
          {isProvider && <TabRow />}
        </div>
      </header>
      <main className="mx-auto max-w-5xl p-4 pb-16">{isProvider ? <Outlet /> : <AccessDenied />}</main>
    </div>
  )
}

/** Saves the page that opens after the next sign-in. `null`: the home screen. */
function rememberNextPage(path: string | null) {
  // Both calls are inside the `try`, because a browser that blocks storage throws as soon as
  // `sessionStorage` is used.
  try {
    if (path) sessionStorage.setItem('veltora.next', path)
    else sessionStorage.removeItem('veltora.next')
  } catch {
    // Ignore the error: without a saved page, the home screen opens.
  }
}

/**
 * The order matters: the later key wins, so `en` must follow the spread to replace the full name
 * with the short label.
 */
const languageLabels = { ...languageNames, en: 'EN' }

function TopLine() {
  const user = useSession(({ me }) => me?.user)
  const signOut = () => {
    // Set the flag before the logout. The logout removes the token, which makes `ControlShell`
    // render again and read the flag.
    hasSignedOutInControl = true
    useSession.getState().logout()
  }
  return (
    <div className="flex flex-wrap items-center gap-3">
      <ShieldIcon tone="bg-ink text-white" />
      <div className="min-w-40 flex-1">
        <Text text="control.title" size="lg" bold />
        <p className="truncate text-xs text-muted">
          <bdi>{user?.name || user?.phone}</bdi>
        </p>
      </div>
      <LanguageSwitch labels={languageLabels} />
      <ChipButton
        icon={<LogOut size={18} />}
        text="auth.logout"
        tone="border-line bg-surface text-payable"
        testid="control-logout"
        onClick={signOut}
      />
    </div>
  )
}

/**
 * `tone` must bring both the background and the icon colour, because the span sets neither. The
 * header and the refusal use different pairs.
 */
const ShieldIcon = ({ tone }: { tone: string }) => (
  <span className={`grid size-11 shrink-0 place-items-center rounded-control ${tone}`}>
    <ShieldCheck />
  </span>
)

/**
 * The shops tab needs `end`, because its path `/control` is also the beginning of
 * `/control/business`. Without it, both tabs would be marked as active on the business page.
 */
function TabRow() {
  const { pick, cls } = useUiLanguage()
  return (
    <nav aria-label={pick('control.title')} className="flex flex-wrap items-center gap-2">
      <Tab to="/control" end icon={<Store size={18} />} text="control.shops" testid="control-tab-shops" />
      <Tab
        to="/control/business"
        icon={<ChartNoAxesColumn size={18} />}
        text="control.business"
        testid="control-tab-business"
      />
      <Link
        to="/"
        data-testid="control-to-app"
        className={`ms-auto inline-flex min-h-11 items-center gap-1 font-semibold text-emerald-deep hover:underline ${cls('md')}`}
      >
        {pick('control.toApp')}
        <DirChevron />
      </Link>
    </nav>
  )
}

/**
 * `to` and `end` reach `NavLink` through the rest object, so another link property only has to be
 * added to the type below. `NavLink` itself marks the current tab with `aria-current` and the
 * class `active`.
 */
function Tab({
  icon,
  text,
  testid,
  ...link
}: {
  to: string
  end?: boolean
  icon: ReactNode
  text: TextValue
  testid: string
}) {
  const { pick, cls } = useUiLanguage()
  return (
    <NavLink
      {...link}
      data-testid={testid}
      className={`choice inline-flex min-h-11 items-center gap-1.5 rounded-full px-3.5 font-semibold hover:shade ${cls('md')}`}
    >
      {icon}
      {pick(text)}
    </NavLink>
  )
}

/**
 * Takes the place of the `Outlet`, so the routed page isn't mounted and starts no requests of its
 * own. For the same reason, the page title is set here.
 */
function AccessDenied() {
  const { pick, cls } = useUiLanguage()
  usePageTitle('control.denied')
  return (
    <div
      data-testid="control-denied"
      className="card mx-auto mt-10 flex max-w-md flex-col items-center gap-3 p-8"
    >
      <ShieldIcon tone="bg-payable text-surface" />
      <h1>
        <Text text="control.denied" size="xl" align="center" bold />
      </h1>
      <Text text="control.deniedHint" size="sm" align="center" tone="muted" />
      <Link
        to="/"
        className={`mt-2 inline-flex min-h-12 items-center rounded-control bg-emerald px-5 font-semibold text-white hover:shade ${cls('lg')}`}
      >
        {pick('control.toApp')}
      </Link>
    </div>
  )
}
