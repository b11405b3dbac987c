import { LayoutDashboard, LayoutGrid } from 'lucide-react'
import { NavLink } from 'react-router'
import { DirChevron } from '../kit/index.ts'
import { useAppearance } from '../look/appearance.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useVisibilityFilter } from '../visibility.ts'
import { screenColours, shopSection, useMainScreens } from './jobs.ts'
import { panelDesign } from './panelDesigns.ts'

/** The navigation on wide screens: the home screen, the main screens with their keys, and the books. */
export function SidePanel() {
  const { pick, cls, ur, dir } = useUiLanguage()
  const layout = useAppearance((look) => look.dashboardLayout)
  const screens = useMainScreens().filter((screen) => !screen.homeOnly)
  const design = panelDesign(layout)
  const smallTextClass = ur ? cls('sm') : 'text-xs'

  return (
    <nav
      dir={dir}
      aria-label={pick('nav.home')}
      data-testid="side-panel"
      data-layout={layout}
      className="no-print sticky top-20 hidden max-h-[calc(100dvh-5rem)] w-63 shrink-0 overflow-y-auto py-3 wide:block"
    >
      <div className={`flex flex-col font-semibold ${ur ? 'urdu' : 'text-sm'} ${design.panel}`}>
        <NavLink to="/" end data-testid="side-home" className={design.home}>
          <span className={design.homeIcon}>
            <LayoutDashboard size={19} />
          </span>
          {pick('nav.dashboard')}
          <DirChevron className={design.homeChevron} />
        </NavLink>

        <div className={design.screens}>
          {screens.map(({ id, to, label, icon: Icon, colours, fkey }) => (
            <NavLink key={id} to={to} className={design.screen(screenColours[colours])}>
              <span className={design.screenIcon(screenColours[colours])}>
                <Icon size={19} />
              </span>
              <span className={design.screenLabel}>{pick(label)}</span>
              <kbd className={design.functionKey}>{fkey}</kbd>
            </NavLink>
          ))}
        </div>

        <h2 className={`${smallTextClass} ${ur ? '' : 'tracking-wide uppercase'} ${design.heading}`}>
          {pick('nav.shopSection')}
        </h2>
        <div data-testid="side-shop" className={`${design.pages} ${smallTextClass}`}>
          {shopSection.filter(useVisibilityFilter()).map(({ to, label, icon: Icon }) => (
            <NavLink key={to} to={to} className={design.page}>
              <Icon size={18} className="shrink-0" />
              <span className={design.pageLabel}>{pick(label)}</span>
            </NavLink>
          ))}
          <NavLink to="/more" end className={design.allOptions}>
            <LayoutGrid size={18} className="shrink-0" />
            <span className={design.pageLabel}>{pick('nav.allOptions')}</span>
            <DirChevron className={design.allChevron} />
          </NavLink>
        </div>
      </div>
    </nav>
  )
}
