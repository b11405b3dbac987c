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
import { managers } from '../../../contract/users/roles.ts'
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
  colours: keyof typeof jobColours
  fkey?: string
  /** Shown on the home page, but not in the side panel. */
  homeOnly?: true
}

export interface JobColours {
  /** The ground of a tile, with its text. */
  tile: string
  /** The icon where it stands alone. */
  icon: string
}

/** Jobs of one kind share their colours. */
export const jobColours = {
  sell: { tile: 'bg-sell-tint text-sell', icon: 'text-sell' },
  buy: { tile: 'bg-buy-tint text-buy', icon: 'text-buy' },
  khata: { tile: 'bg-khata-tint text-khata', icon: 'text-khata' },
  stock: { tile: 'bg-stock-tint text-stock', icon: 'text-stock' },
  repair: { tile: 'bg-repair-tint text-repair', icon: 'text-repair' },
  return: { tile: 'bg-return-tint text-return', icon: 'text-return' },
  expense: { tile: 'bg-expense-tint text-expense', icon: 'text-expense' },
} satisfies Record<string, JobColours>

/** What a shop does all day: the side panel, the home page and the function keys show this one table. */
export const shopJobs: ShopJob[] = [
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

/** A job as the way on from an empty list. */
export const emptyListAction = (id: 'sell' | 'addStock') => shopJobs.find((job) => job.id === id)!

/** Where a shop keeps its goods: one that trades no devices has its accessories alone. */
export const stockLink = (lines: TradeLines) =>
  lines.devices ? { to: '/stock/summary', icon: DeviceIcon } : { to: '/accessories', icon: Headphones }

/** The jobs of the shop being worked in. */
export function useShopJobs(): ShopJob[] {
  const place = stockLink(useTradeLines())
  return shopJobs
    .filter(useVisibilityFilter())
    .map((job) => (job.id === 'stock' ? { ...job, ...place } : job))
}

interface ShopPage extends Visibility {
  to: string
  label: TextKey
  icon: LucideIcon
}

/** The shop's books, reports and administration, below the jobs of the side panel. */
export const shopSection: ShopPage[] = [
  { to: '/parties', label: 'party.title', icon: Users },
  { to: '/audit', label: 'audit.title', icon: ClipboardCheck, roles: managers },
  { to: '/hisaab', label: 'counter.dayTitle', icon: NotebookPen },
  { to: '/reports', label: 'more.reports', icon: ChartColumn },
  { to: '/more/cash', label: 'more.cashAccounts', icon: Landmark, roles: managers },
  { to: '/purchases', label: 'nav.purchases', icon: ShoppingBag },
  { to: '/more/staff', label: 'more.staff', icon: IdCard, roles: ['owner'] },
  { to: '/more/settings', label: 'more.settings', icon: Settings, roles: ['owner'] },
]
