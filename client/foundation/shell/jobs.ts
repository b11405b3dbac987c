import {
  ArrowLeftRight,
  BookUser,
  ChartColumn,
  ClipboardCheck,
  FileText,
  HandCoins,
  Headphones,
  IdCard,
  Landmark,
  type LucideIcon,
  NotebookPen,
  PackagePlus,
  ReceiptText,
  Settings,
  ShoppingBag,
  Undo2,
  Users,
  Wallet,
  Wrench,
} from 'lucide-react'
import { managerRoles } from '../../../contract/users/roles.ts'
import type { TextKey } from '../../texts/index.ts'
import { type TradeLines, useTradeLines } from '../connection/session.ts'
import { DeviceIcon } from '../kit/DeviceIcon.tsx'
import { useVisibilityFilter, type Visibility } from '../visibility.ts'

export interface ShopJob extends Visibility {
  id: string
  to: string
  label: TextKey
  hint?: TextKey
  icon: LucideIcon
  colours: keyof typeof screenColours
  fkey?: string
  /** Shown on the home screen, but not in the side panel. */
  homeOnly?: true
}

export interface ScreenColours {
  /** Classes for the background and text of a tile. */
  tile: string
  /** Classes for an icon without a tile. */
  icon: string
}

/** The colours of the main screens. Screens of one kind share them. */
export const screenColours = {
  sell: { tile: 'bg-sell-tint text-sell', icon: 'text-sell' },
  buy: { tile: 'bg-buy-tint text-buy', icon: 'text-buy' },
  khata: { tile: 'bg-khata-tint text-khata', icon: 'text-khata' },
  stock: { tile: 'bg-stock-tint text-stock', icon: 'text-stock' },
  repair: { tile: 'bg-repair-tint text-repair', icon: 'text-repair' },
  return: { tile: 'bg-return-tint text-return', icon: 'text-return' },
  expense: { tile: 'bg-expense-tint text-expense', icon: 'text-expense' },
} satisfies Record<string, ScreenColours>

/** The main screens of a shop's daily work. The side panel, the home screen and the function keys all use this table. */
const shopJobs: ShopJob[] = [
  {
    id: 'sell',
    to: '/sale/new',
    label: 'counter.sell',
    hint: 'counter.sellHint',
    icon: HandCoins,
    colours: 'sell',
    fkey: 'F2',
  },
  {
    id: 'addStock',
    to: '/purchase/new',
    label: 'counter.addStock',
    hint: 'counter.addStockHint',
    icon: PackagePlus,
    colours: 'buy',
    fkey: 'F3',
  },
  { id: 'khata', to: '/khata', label: 'counter.khata', icon: BookUser, colours: 'khata', fkey: 'F4' },
  {
    id: 'stock',
    to: '/stock/summary',
    label: 'counter.stock',
    icon: DeviceIcon,
    colours: 'stock',
    fkey: 'F6',
  },
  {
    id: 'exchange',
    to: '/exchange/new',
    label: 'more.exchange',
    icon: ArrowLeftRight,
    colours: 'sell',
    homeOnly: true,
    needs: 'devices',
  },
  { id: 'sales', to: '/sales', label: 'more.sales', icon: ReceiptText, colours: 'sell', homeOnly: true },
  { id: 'repair', to: '/repairs', label: 'counter.repair', icon: Wrench, colours: 'repair', fkey: 'F7' },
  { id: 'return', to: '/return/new', label: 'counter.returnJob', icon: Undo2, colours: 'return', fkey: 'F9' },
  { id: 'invoices', to: '/invoices', label: 'inv.short', icon: FileText, colours: 'khata', fkey: 'F10' },
  { id: 'expense', to: '/expenses', label: 'counter.expense', icon: Wallet, colours: 'expense', fkey: 'F8' },
]

/** The page with the shop's stock. A shop that sells no devices has only accessories. */
export const stockLink = (tradeLines: TradeLines) =>
  tradeLines.devices ? { to: '/stock/summary', icon: DeviceIcon } : { to: '/accessories', icon: Headphones }

/** The main screens that the user may see in the active shop. */
export function useMainScreens(): ShopJob[] {
  const stockPage = stockLink(useTradeLines())
  return shopJobs
    .filter(useVisibilityFilter())
    .map((job) => (job.id === 'stock' ? { ...job, ...stockPage } : job))
}

interface ShopPage extends Visibility {
  to: string
  label: TextKey
  icon: LucideIcon
}

/** The books, reports and administration, listed below the main screens in the side panel. */
export const shopSection: ShopPage[] = [
  { to: '/parties', label: 'party.title', icon: Users },
  { to: '/audit', label: 'audit.title', icon: ClipboardCheck, roles: managerRoles },
  { to: '/hisaab', label: 'counter.dayTitle', icon: NotebookPen },
  { to: '/reports', label: 'more.reports', icon: ChartColumn },
  { to: '/more/cash', label: 'more.cashAccounts', icon: Landmark, roles: managerRoles },
  { to: '/purchases', label: 'nav.purchases', icon: ShoppingBag },
  { to: '/more/staff', label: 'more.staff', icon: IdCard, roles: ['owner'] },
  { to: '/more/settings', label: 'more.settings', icon: Settings, roles: ['owner'] },
]
