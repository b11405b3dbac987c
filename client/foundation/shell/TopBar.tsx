import { Bell, Ellipsis, Globe } from 'lucide-react'
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { Link } from 'react-router'
import { useActiveShop } from '../connection/session.ts'
import { accessibleName, IconCaption } from '../kit/index.ts'
import { languageNames, nameOf } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { topBarItemClass } from './barItem.ts'
import { ProfileMenu } from './ProfileMenu.tsx'
import { useThemeSwitch } from './themeSwitch.ts'

/** The bar at the top with the shop's name and the global actions. On very narrow phones it has two rows. */
export function TopBar({ onOpenLanguages }: { onOpenLanguages: () => void }) {
  const bar = useRef<HTMLElement>(null)
  useSyncBarHeight(bar)
  return (
    <header ref={bar} className="no-print @container sticky top-0 z-20 border-b border-line bg-surface">
      <div className="mx-auto flex max-w-md flex-wrap items-center gap-x-1 px-3 @bar:py-1 wide:h-20 wide:max-w-[1360px] wide:px-6">
        <ShopName />
        <div className="grid w-full grid-cols-4 @bar:flex @bar:w-auto">
          <LanguageButton onClick={onOpenLanguages} />
          <ThemeButton />
          <Link to="/more/notifications" className={topBarItemClass}>
            <Bell size={21} />
            <IconCaption text="counter.messages" />
          </Link>
          <Link to="/more" className={`${topBarItemClass} wide:hidden`}>
            <Ellipsis size={21} />
            <IconCaption text="nav.more" />
          </Link>
          <ProfileMenu />
        </div>
      </div>
    </header>
  )
}

/**
 * Stores the height of the bar in the CSS variable `--head`. Search fields that stay visible while a list scrolls are placed below
 * the bar with it.
 */
function useSyncBarHeight(bar: RefObject<HTMLElement | null>) {
  useLayoutEffect(() => {
    const { style } = document.documentElement
    const observer = new ResizeObserver(() =>
      style.setProperty('--head', `${bar.current?.offsetHeight ?? 0}px`),
    )
    observer.observe(bar.current!)
    return () => {
      observer.disconnect()
      style.removeProperty('--head')
    }
  }, [bar])
}

function ShopName() {
  const { ur, pick } = useUiLanguage()
  const shop = useActiveShop()
  return (
    <Link to="/" className="w-full min-w-0 pt-1 @bar:w-auto @bar:flex-1">
      {/* The direction follows the name: on Urdu screens, a long English name would otherwise lose its beginning. */}
      <span
        dir="auto"
        className={`line-clamp-2 w-fit max-w-full font-extrabold break-words ${
          ur ? 'urdu pb-[0.2em] leading-[2] wide:text-xl' : 'text-lg leading-tight wide:text-xl'
        }`}
      >
        {pick(shop ? nameOf(shop) : 'app.name')}
      </span>
    </Link>
  )
}

function LanguageButton({ onClick }: { onClick: () => void }) {
  const { pick } = useUiLanguage()
  return (
    <button
      type="button"
      aria-label={accessibleName(pick('more.language'), pick(languageNames))}
      onClick={onClick}
      className={topBarItemClass}
    >
      <Globe size={21} />
      <IconCaption text={languageNames} />
    </button>
  )
}

function ThemeButton() {
  const { pick } = useUiLanguage()
  const { icon: Icon, label, change } = useThemeSwitch()
  return (
    <button
      type="button"
      aria-label={pick(label)}
      onClick={change}
      className={`${topBarItemClass} hidden wide:flex`}
    >
      <Icon size={21} />
      <IconCaption text={label} />
    </button>
  )
}
