import { useEffect, useEffectEvent, useState } from 'react'
import { Outlet, useLocation, useNavigate } from 'react-router'
import { OfflineBanner } from '../connection/OfflineBanner.tsx'
import { useActiveShop } from '../connection/session.ts'
import { UnseenErrors } from '../connection/UnseenErrors.tsx'
import { useSyncDocumentLanguage } from '../documents/language.ts'
import { isSheetOpen } from '../kit/index.ts'
import { GlobalScanHandler } from '../scan/index.ts'
import { useSyncCpidLabel } from '../text/cpid.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { BottomNav } from './BottomNav.tsx'
import { useMainScreens } from './jobs.ts'
import { LanguageSheet } from './LanguageSheet.tsx'
import { SidePanel } from './SidePanel.tsx'
import { TopBar } from './TopBar.tsx'

/** The frame of every screen after signing in. Components that must exist only once in the app belong here. */
export function Shell() {
  const { pathname } = useLocation()
  const { dir } = useUiLanguage()
  const [isLanguageSheetOpen, setLanguageSheetOpen] = useState(false)
  const isInShop = useActiveShop() !== undefined
  useSyncCpidLabel(isInShop)
  useSyncDocumentLanguage(isInShop)
  useFunctionKeys()

  return (
    <div dir={dir} className="flex min-h-dvh flex-col">
      <TopBar onOpenLanguages={() => setLanguageSheetOpen(true)} />
      <GlobalScanHandler />
      <OfflineBanner />
      <UnseenErrors />
      <div className="mx-auto flex w-full max-w-md flex-1 items-start print:max-w-none wide:max-w-[1360px] wide:gap-6 wide:px-6">
        <SidePanel />
        <main
          className={`w-full min-w-0 flex-1 px-4 pt-2 pb-[calc(5rem+env(safe-area-inset-bottom))] wide:px-0 wide:pt-4 wide:pb-10 print:p-0 ${
            isWidePath(pathname) ? 'wide:max-w-5xl' : 'wide:max-w-3xl'
          }`}
        >
          <Outlet />
        </main>
      </div>
      <BottomNav />
      <LanguageSheet open={isLanguageSheetOpen} onClose={() => setLanguageSheetOpen(false)} />
    </div>
  )
}

/** The keys F2 to F10 open the main screens, even while a field has the focus. They do nothing while a sheet is open. */
function useFunctionKeys() {
  const navigate = useNavigate()
  const screens = useMainScreens()
  const openScreenForKey = useEffectEvent((event: KeyboardEvent) => {
    // The browser's autofill sends events without a `key`. They would match screens without an `fkey`.
    const screen = screens.find(({ fkey }) => fkey && fkey === event.key)
    if (!screen) return
    // Prevent the browser's own action, even while a sheet is open. Otherwise F3 would open the browser's search.
    event.preventDefault()
    if (isSheetOpen()) return
    // Navigate even if the screen is already open. After a sale, or during an edit, the key then starts a new bill.
    navigate(screen.to, { state: { isOpenedByKey: true } })
  })
  useEffect(() => {
    const handleKeyDown = (event: KeyboardEvent) => openScreenForKey(event)
    const controller = new AbortController()
    window.addEventListener('keydown', handleKeyDown, { signal: controller.signal })
    return () => controller.abort()
  }, [])
}

// Lists and wizards use the full width. Forms and single records are easier to read if they are narrow.
const widePaths = [
  '/sale/new',
  '/stock',
  '/khata',
  '/balances',
  '/hisaab',
  '/reports',
  '/audit',
  '/sales',
  '/purchases',
  '/invoices',
  '/parties',
  '/expenses',
  '/installments',
  '/repairs',
  '/accessories',
  '/payments',
  '/returns',
  '/loans',
]
const isWidePath = (path: string) =>
  path === '/' || widePaths.some((widePath) => path === widePath || path.startsWith(`${widePath}/`))
