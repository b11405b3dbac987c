import { LogOut, Palette, Settings, Store, User } from 'lucide-react'
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import type { MeUser } from '../../../contract/users/users.ts'
import type { TextKey } from '../../texts/index.ts'
import { useActiveShop, useSession } from '../connection/session.ts'
import { accessibleName, Badge, IconCaption } from '../kit/index.ts'
import { buildTextKey, nameOf } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { topBarItemClass } from './barItem.ts'
import { useSignOut } from './signOut.tsx'
import { useThemeSwitch } from './themeSwitch.ts'

/** The menu of the signed-in user: his name, his shop, and signing out. */
export function ProfileMenu() {
  const { pick } = useUiLanguage()
  const user = useSession((session) => session.me?.user)
  const [open, setOpen] = useState(false)
  const container = useRef<HTMLDivElement>(null)
  useMenuEvents(open, container, () => setOpen(false))
  const { signOut, confirmation } = useSignOut()

  if (!user) return null
  return (
    <div ref={container} className="relative">
      <button
        type="button"
        data-testid="profile-button"
        aria-label={accessibleName(pick('profile.menu'), pick('profile.short'))}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className={`${topBarItemClass} w-full`}
      >
        <Initials user={user} className="size-[1.625rem] text-[0.6875rem]" />
        <IconCaption text="profile.short" />
      </button>
      {open && <Menu user={user} close={() => setOpen(false)} signOut={signOut} />}
      {confirmation}
    </div>
  )
}

function Menu({ user, close, signOut }: { user: MeUser } & Record<'close' | 'signOut', () => void>) {
  const { ur, pick } = useUiLanguage()
  const navigate = useNavigate()
  const shop = useActiveShop()
  const theme = useThemeSwitch()
  const openPage = (path: string) => () => {
    close()
    navigate(path)
  }
  return (
    <div
      role="menu"
      data-testid="profile-menu"
      className="absolute end-0 top-full z-30 mt-1 w-72 max-w-[calc(100vw-1.5rem)] rounded-card border border-line bg-surface p-2 shadow-2xl"
    >
      <div className="flex items-center gap-3 px-3 py-2">
        <Initials user={user} className="size-12 text-lg" />
        <div className="min-w-0 flex-1">
          <p className={`flex font-bold ${ur ? 'urdu' : ''}`}>
            <bdi data-testid="profile-name" className="one-line min-w-0">
              {user.name}
            </bdi>
          </p>
          <p className="number w-fit text-sm text-muted">{user.phone}</p>
        </div>
        <Badge text={buildTextKey('staff.roles.', user.role)} />
      </div>
      {shop && (
        <p className="flex items-center gap-2 px-3 py-1 text-sm text-muted">
          <Store size={16} className="shrink-0" />
          <bdi className={`one-line min-w-0 ${ur ? 'urdu' : ''}`}>{pick(nameOf(shop))}</bdi>
        </p>
      )}
      <Divider />
      <MenuItem icon={<User />} text="profile.open" testid="profile-open" onClick={openPage('/more')} />
      {user.role === 'owner' && (
        <MenuItem icon={<Settings />} text="more.settings" onClick={openPage('/more/settings')} />
      )}
      <MenuItem
        icon={<Palette />}
        text="look.title"
        testid="profile-appearance"
        onClick={openPage('/more/appearance')}
      />
      <MenuItem
        icon={<theme.icon />}
        text={theme.label}
        testid="profile-theme"
        onClick={theme.change}
        className="wide:hidden"
      />
      <Divider />
      <MenuItem
        icon={<LogOut />}
        text="auth.logout"
        testid="profile-logout"
        className="text-payable"
        onClick={() => {
          close()
          signOut()
        }}
      />
    </div>
  )
}

const Divider = () => <hr className="my-1.5 border-line" />

interface MenuItemProps {
  icon: ReactNode
  text: TextKey
  onClick: () => void
  testid?: string
  className?: string
}

function MenuItem({ icon, text, onClick, testid, className = '' }: MenuItemProps) {
  const { pick, cls } = useUiLanguage()
  return (
    <button
      type="button"
      role="menuitem"
      data-testid={testid}
      onClick={onClick}
      className={`flex min-h-12 w-full items-center gap-3 rounded-control px-3 text-start font-semibold hover:bg-ground active:bg-ground ${cls('md')} ${className}`}
    >
      {icon}
      {pick(text)}
    </button>
  )
}

function Initials({ user, className }: { user: MeUser; className: string }) {
  return (
    <span
      dir="ltr"
      aria-hidden="true"
      // Drawn by CSS, so that the letters aren't part of the button's name.
      data-initials={initialsOf(user.name || user.phone)}
      className={`grid shrink-0 place-items-center rounded-full bg-emerald font-bold text-white before:content-[attr(data-initials)] ${className}`}
    />
  )
}

/** The first letters of the first two words. */
export function initialsOf(name: string): string {
  const words = name.split(/\s+/).filter(Boolean).slice(0, 2)
  return words.map((word) => [...word][0]?.toUpperCase()).join('') || '?'
}

/** Handles the keyboard in the open menu: the arrow keys move through it, and Escape, Tab or a tap outside close it. */
function useMenuEvents(open: boolean, container: RefObject<HTMLElement | null>, close: () => void) {
  const closeOnOutsideTap = useEffectEvent((event: Event) => {
    if (!container.current?.contains(event.target as Node)) close()
  })
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    const direction = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (direction) {
      event.preventDefault()
      const menuItems = listMenuItems(container).filter((menuItem) => menuItem.offsetParent)
      menuItems
        .at((menuItems.indexOf(document.activeElement as HTMLElement) + direction) % menuItems.length)
        ?.focus()
    }
    if (event.key === 'Escape' || event.key === 'Tab') close()
    if (event.key === 'Escape') container.current?.querySelector('button')?.focus()
  })
  useEffect(() => {
    if (!open) return
    listMenuItems(container)[0]?.focus()
    const controller = new AbortController()
    document.addEventListener('pointerdown', (event) => closeOnOutsideTap(event), {
      signal: controller.signal,
    })
    document.addEventListener('keydown', (event) => handleKey(event), { signal: controller.signal })
    return () => controller.abort()
  }, [open, container])
}

const listMenuItems = (container: RefObject<HTMLElement | null>) => [
  ...(container.current?.querySelectorAll<HTMLElement>('[role=menuitem]') ?? []),
]
