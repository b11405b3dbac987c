import { BookUser, Ellipsis, House, NotebookPen } from 'lucide-react'
import { NavLink } from 'react-router'
import type { TradeLines } from '../connection/session.ts'
import { useTradeLines } from '../connection/session.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { stockLink } from './jobs.ts'

const bottomNavItems = (tradeLines: TradeLines) =>
  [
    { to: '/', label: 'nav.home', icon: House },
    { ...stockLink(tradeLines), label: 'nav.stock' },
    { to: '/khata', label: 'nav.khata', icon: BookUser },
    { to: '/hisaab', label: 'nav.hisaab', icon: NotebookPen },
    { to: '/more', label: 'nav.more', icon: Ellipsis },
  ] as const

/** The navigation at the bottom of a phone's screen. */
export function BottomNav() {
  const { pick, ur } = useUiLanguage()
  return (
    <nav className="no-print fixed inset-x-0 bottom-0 z-20 border-t border-line bg-surface pb-[env(safe-area-inset-bottom)] wide:hidden">
      <div className="mx-auto grid max-w-md grid-cols-5">
        {bottomNavItems(useTradeLines()).map(({ to, label, icon: Icon }) => (
          <NavLink
            key={to}
            to={to}
            end={to === '/'}
            className="group flex min-h-16 flex-col items-center justify-center"
          >
            <span className="grid h-8 w-full max-w-14 place-items-center rounded-full text-muted transition-colors group-aria-[current=page]:bg-emerald-tint group-aria-[current=page]:text-emerald-deep">
              <Icon size={22} className="group-aria-[current=page]:stroke-[2.7]" />
            </span>
            <span
              className={`font-medium text-muted group-aria-[current=page]:font-bold group-aria-[current=page]:text-ink ${
                ur ? 'urdu text-[0.8125rem] leading-[1.8]' : 'mt-0.5 text-[min(0.75rem,4.2vw)] leading-4'
              }`}
            >
              {pick(label)}
            </span>
          </NavLink>
        ))}
      </div>
    </nav>
  )
}
