/*
 * Holds the table of the menu, five groups of tiles, and cuts it down to what one user may see. A
 * tile is plain data: texts, an icon, a colour name, a target, and sometimes `roles` or `needs` as
 * conditions for showing it. `visibleMenuGroups` builds one filter per group from `me`, applies it
 * to the tiles, and then drops the groups that have no tiles left. It works on copies of the
 * groups with new `tiles` arrays, so the shared table stays the same from one call to the next.
 */
import {
  Archive,
  ArrowLeftRight,
  Banknote,
  Bell,
  BookOpen,
  BookUser,
  CalendarClock,
  ChartColumn,
  ClipboardCheck,
  FileText,
  HandCoins,
  Handshake,
  Hash,
  Headphones,
  History,
  IdCard,
  KeyRound,
  Landmark,
  LayoutDashboard,
  List,
  ListChecks,
  type LucideIcon,
  MessageCircle,
  MonitorSmartphone,
  MoonStar,
  NotebookPen,
  PackagePlus,
  ReceiptText,
  RotateCcw,
  Scale,
  ScanSearch,
  Settings,
  Sheet,
  ShieldCheck,
  ShoppingBag,
  Sparkles,
  Tags,
  Truck,
  Undo2,
  Users,
  Wallet,
  Wrench,
} from 'lucide-react'
import { managerRoles } from '../../../contract/users/roles.ts'
import type { Me, Role } from '../../../contract/users/users.ts'
import { DeviceIcon } from '../../foundation/kit/DeviceIcon.tsx'
import { screenColours } from '../../foundation/shell/jobs.ts'
import { createVisibilityFilter, type Visibility } from '../../foundation/visibility.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'

/**
 * A tile either leads to a page through `to` or names an `action`, so code must find out which of
 * the two it has before reading it, for example with `'to' in tile`. `to` does not identify a
 * tile: `more.stock` and `dashboard.imeiSearch` both lead to `/stock`, and `more.expenses` and
 * `more.dayClose` both lead to `/expenses`. The labels are all different, so a key for a list of
 * tiles can come from them.
 */
export type MoreTile = Visibility & {
  label: TextKey
  /**
   * `DeviceIcon`, used for `counter.stockWorth`, comes from the program's own kit and not from
   * Lucide. It has to keep accepting the props of a Lucide icon, or the table no longer fits this
   * type.
   */
  icon: LucideIcon
  /**
   * The name is checked against the keys of `tileTones`, so a colour removed from `screenColours`
   * shows up as a type error at the tiles that use it. Tiles such as `wa.title` and `more.reports`
   * have no tone, so code that draws a tile must handle `undefined`.
   */
  tone?: keyof typeof tileTones
  help: HelpTerm
} & ({ to: string } | { action: 'pin' | 'password' })

interface MoreGroup {
  title: TextKey
  help: HelpTerm
  /**
   * The order in the table is the order on the way out, because `map` and `filter` both keep it.
   * If the filter rejects each tile of a group, `tiles.length` is 0, which counts as false, and
   * the title disappears together with the tiles.
   */
  tiles: MoreTile[]
}

/** The colours of the icons. Each kind of work has the same colour as in the side panel. */
export const tileTones = { ...screenColours, plain: { tile: 'bg-ground text-ink' } }

/** Returns the menu that this user may see. */
export const visibleMenuGroups = (me: Me | null): MoreGroup[] =>
  moreMenu
    .map((group) => ({ ...group, tiles: group.tiles.filter(createVisibilityFilter(me)) }))
    .filter(({ tiles }) => tiles.length)

/**
 * This must stand above `moreMenu`, because the table reads it while the module loads, and a
 * `const` can't be read before its own line has run. `visibleMenuGroups` may stand above the table
 * because it reads `moreMenu` only when it is called.
 */
const ownerRoles: Role[] = ['owner']

// biome-ignore format: a table, one tile a line
export const moreMenu: MoreGroup[] = [
  { title: 'more.daily', help: 'more.group.daily', tiles: [
    { label: 'counter.sell', icon: HandCoins, to: '/sale/new', tone: 'sell', help: 'more.tile.sell' },
    { label: 'counter.addStock', icon: PackagePlus, to: '/purchase/new', tone: 'buy', help: 'more.tile.addStock' },
    { label: 'counter.returnJob', icon: Undo2, to: '/return/new', tone: 'return', help: 'more.tile.returnJob' },
    { label: 'counter.khata', icon: BookUser, to: '/khata', tone: 'khata', help: 'khata' },
    { label: 'wa.title', icon: MessageCircle, to: '/whatsapp', help: 'more.tile.whatsapp' },
    { label: 'ov.title', icon: LayoutDashboard, to: '/overview', help: 'more.tile.overview', roles: managerRoles },
    { label: 'bal.title', icon: Scale, to: '/balances', tone: 'khata', help: 'more.tile.balances', roles: managerRoles },
    { label: 'inst.title', icon: CalendarClock, to: '/installments', tone: 'khata', help: 'more.tile.installments' },
    { label: 'ai.title', icon: Sparkles, to: '/assistant', help: 'more.tile.assistant' },
    { label: 'counter.repair', icon: Wrench, to: '/repairs', tone: 'repair', help: 'more.tile.repairs' },
    { label: 'more.exchange', icon: ArrowLeftRight, to: '/exchange/new', tone: 'sell', help: 'more.tile.exchange', needs: 'devices' },
    { label: 'more.loans', icon: Handshake, to: '/loans', tone: 'stock', help: 'more.tile.loans', needs: 'devices' },
    { label: 'counter.dayTitle', icon: NotebookPen, to: '/hisaab', help: 'more.tile.hisaab' },
  ] },
  { title: 'more.stockGroup', help: 'more.group.stock', tiles: [
    { label: 'more.stock', icon: List, to: '/stock', tone: 'stock', help: 'more.tile.stock', needs: 'devices' },
    { label: 'counter.stockWorth', icon: DeviceIcon, to: '/stock/summary', tone: 'stock', help: 'more.tile.stockWorth' },
    { label: 'more.accessories', icon: Headphones, to: '/accessories', tone: 'stock', help: 'more.tile.accessories', needs: 'accessories' },
    { label: 'dashboard.imeiSearch', icon: ScanSearch, to: '/stock', tone: 'stock', help: 'more.tile.imeiSearch', needs: 'devices' },
    { label: 'more.openingStock', icon: Archive, to: '/stock/opening', tone: 'buy', help: 'more.tile.openingStock', roles: managerRoles, needs: 'devices' },
    { label: 'bulk.title', icon: Sheet, to: '/more/bulk', tone: 'buy', help: 'bulk', roles: managerRoles },
    { label: 'count.title', icon: ListChecks, to: '/stock/count', tone: 'stock', help: 'more.tile.count', roles: managerRoles },
    { label: 'transfer.title', icon: Truck, to: '/transfers', tone: 'stock', help: 'more.tile.transfers', roles: managerRoles, needs: 'branches' },
    { label: 'more.catalogue', icon: Tags, to: '/more/catalogue', help: 'more.tile.catalogue', roles: managerRoles, needs: 'devices' },
  ] },
  { title: 'more.records', help: 'more.group.records', tiles: [
    { label: 'inv.title', icon: FileText, to: '/invoices', tone: 'khata', help: 'more.tile.invoices' },
    { label: 'more.sales', icon: ReceiptText, to: '/sales', tone: 'sell', help: 'more.tile.sales' },
    { label: 'more.purchases', icon: ShoppingBag, to: '/purchases', tone: 'buy', help: 'more.tile.purchases' },
    { label: 'more.payments', icon: Banknote, to: '/payments', tone: 'khata', help: 'more.tile.payments' },
    { label: 'more.returns', icon: RotateCcw, to: '/returns', tone: 'return', help: 'more.tile.returns' },
    { label: 'party.title', icon: Users, to: '/parties', tone: 'khata', help: 'more.tile.parties' },
  ] },
  { title: 'more.accounts', help: 'more.group.accounts', tiles: [
    { label: 'acct.title', icon: BookOpen, to: '/accounts', tone: 'sell', help: 'acct.page', roles: managerRoles },
    { label: 'more.expenses', icon: Wallet, to: '/expenses', tone: 'expense', help: 'more.tile.expenses', roles: managerRoles },
    { label: 'more.dayClose', icon: MoonStar, to: '/expenses', tone: 'expense', help: 'more.tile.dayClose', roles: managerRoles },
    { label: 'more.cashAccounts', icon: Landmark, to: '/more/cash', tone: 'sell', help: 'more.tile.cash', roles: managerRoles },
    { label: 'more.reports', icon: ChartColumn, to: '/reports', help: 'more.tile.reports' },
    { label: 'audit.title', icon: ClipboardCheck, to: '/audit', help: 'audit', roles: managerRoles },
  ] },
  { title: 'more.admin', help: 'more.group.admin', tiles: [
    { label: 'more.settings', icon: Settings, to: '/more/settings', help: 'more.tile.settings', roles: ownerRoles },
    { label: 'more.staff', icon: IdCard, to: '/more/staff', help: 'more.tile.staff', roles: ownerRoles },
    { label: 'sec.title', icon: ShieldCheck, to: '/more/security', help: 'more.tile.security', roles: ownerRoles },
    { label: 'logins.title', icon: MonitorSmartphone, to: '/more/logins', help: 'logins.page', roles: ownerRoles },
    { label: 'more.notifications', icon: Bell, to: '/more/notifications?tab=settings', help: 'more.tile.notifications', roles: ownerRoles },
    { label: 'pin.set', icon: Hash, action: 'pin', help: 'more.tile.pin' },
    { label: 'cred.changePassword', icon: KeyRound, action: 'password', help: 'more.tile.password' },
    { label: 'cred.history', icon: History, to: '/more/credentials', help: 'more.tile.credHistory' },
  ] },
]
