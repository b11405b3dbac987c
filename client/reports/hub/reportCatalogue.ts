/*
 * Holds the catalogue of reports as compact rows and turns them into the entries that the hub
 * displays. Each row gives an id, an icon, a target and optional visibility rules; flattening adds
 * the group, makes every target a function of the date range and attaches the download found under
 * the same id. `visibleReports` then filters the finished list for one user. The id ties
 * everything together, as texts, downloads and tile colours are all looked up by it.
 */
import {
  ArrowLeftRight,
  BadgePercent,
  Banknote,
  BellRing,
  BookOpen,
  BookText,
  BookUser,
  Boxes,
  Cable,
  CalendarCheck,
  CalendarClock,
  ChartColumn,
  ChartPie,
  ClipboardCheck,
  ClipboardList,
  Coins,
  FileCheck,
  FileDown,
  Files,
  Gem,
  HandCoins,
  Hourglass,
  KeyRound,
  Landmark,
  Layers,
  LayoutDashboard,
  type LucideIcon,
  Package,
  PackageSearch,
  Receipt,
  RotateCcw,
  Scale,
  ScanBarcode,
  ShieldAlert,
  ShoppingBag,
  Table2,
  Telescope,
  TrendingUp,
  Trophy,
  Truck,
  Undo2,
  UserCog,
  Users,
  Wallet,
  Wrench,
} from 'lucide-react'
import { managerRoles } from '../../../contract/users/roles.ts'
import type { Me } from '../../../contract/users/users.ts'
import { DeviceIcon } from '../../foundation/kit/DeviceIcon.tsx'
import { withPeriod } from '../../foundation/periodFromUrl.ts'
import type { DateRange } from '../../foundation/periods.tsx'
import { createVisibilityFilter, type Visibility } from '../../foundation/visibility.ts'
import { type Download, downloads } from './downloads.ts'

/**
 * The order here is the order of the sections in the hub and of the flattened catalogue.
 * `ReportGroup` is derived from this list, so a new group doesn't compile until `rowsByGroup` has
 * rows for it.
 */
export const reportGroups = ['daily', 'sales', 'stock', 'people', 'money', 'staff'] as const
export type ReportGroup = (typeof reportGroups)[number]

/**
 * The fields inherited from `Visibility` decide who is offered the report. An entry without
 * `roles` and `needs`, such as `khata`, is offered to every role in the tests.
 */
export interface ReportEntry extends Visibility {
  /** Identifies the report. Its title is the text `hub.r.<id>.t`, and its description `hub.r.<id>.d`. */
  id: string
  group: ReportGroup
  icon: LucideIcon
  /**
   * Always a function, even for a fixed address, so callers needn't tell the two apart. A fixed
   * address ignores the range, although the report's download may still use it: `expenses` opens
   * `/expenses`, but its file covers the chosen days.
   */
  to: (range: DateRange) => string
  download?: Download
}

/**
 * A tuple keeps each report on one line. If the last element is left out, spreading `undefined`
 * adds no fields to the entry.
 */
type CatalogueRow = [id: string, icon: LucideIcon, to: string | ReportEntry['to'], visibility?: Visibility]

// Returns a function that links to a section of the audit for the chosen days.
const auditPath =
  (section: string) =>
  ({ from, to }: DateRange) =>
    `/audit${section}?preset=custom&from=${from}&to=${to}`

/**
 * Order within a group is display order. Where a row has both `roles` and `needs`, both must be
 * met: `transfers` is refused to a salesman with two shops and to an owner with one. Several ids
 * may share an address and differ in their file: `tally`, `worth` and `itemSheet` all open
 * `/stock/summary`, but `tally` has no download. An id that doesn't occur in `downloads` simply
 * gets none, without a compile error, so a renamed id loses its file silently. `auditPath('')`
 * leads to the audit's start page.
 */
const rowsByGroup: Record<ReportGroup, CatalogueRow[]> = {
  daily: [
    ['day', CalendarCheck, (range) => withPeriod('/hisaab', range)],
    ['tally', ClipboardList, '/stock/summary', { needs: 'devices' }],
    ['khata', BookOpen, '/khata'],
    ['sales', Receipt, '/sales'],
    ['purchases', ShoppingBag, '/purchases'],
    ['lending', HandCoins, auditPath('/lending'), { roles: managerRoles }],
    ['cash', Wallet, '/more/cash', { roles: managerRoles }],
    ['expenses', Coins, '/expenses', { roles: managerRoles }],
    ['returns', Undo2, '/returns'],
  ],
  sales: [
    ['profit', TrendingUp, '/reports?tab=profit', { roles: managerRoles }],
    ['top', Trophy, '/reports?tab=top', { roles: managerRoles }],
    ['salesAudit', ChartColumn, auditPath('/sales'), { roles: managerRoles }],
    ['bills', FileCheck, auditPath('/bills'), { roles: managerRoles }],
    ['returnsReport', RotateCcw, auditPath('/returns'), { roles: managerRoles }],
    ['products', Package, auditPath('/products'), { roles: managerRoles }],
    ['prices', BadgePercent, '/reports?tab=prices', { roles: managerRoles, needs: 'devices' }],
    ['estimate', Telescope, '/reports?tab=estimate', { roles: managerRoles, needs: 'devices' }],
    ['invoices', Files, '/invoices'],
    ['installments', CalendarClock, '/installments'],
  ],
  stock: [
    ['stock', DeviceIcon, '/stock', { needs: 'devices' }],
    ['worth', Gem, '/stock/summary', { needs: 'devices' }],
    ['itemSheet', Table2, '/stock/summary', { needs: 'devices' }],
    ['oldStock', Hourglass, '/reports?tab=old', { roles: managerRoles, needs: 'devices' }],
    ['byType', Boxes, '/reports?tab=types', { roles: managerRoles, needs: 'devices' }],
    ['stockAudit', PackageSearch, auditPath('/stock'), { roles: managerRoles, needs: 'devices' }],
    ['count', ScanBarcode, '/stock/count', { roles: managerRoles }],
    ['items', Cable, '/accessories/reports', { needs: 'accessories' }],
    ['transfers', Truck, '/transfers', { roles: managerRoles, needs: 'branches' }],
  ],
  people: [
    ['balances', ArrowLeftRight, '/balances', { roles: managerRoles }],
    ['ageing', Layers, auditPath('/udhaar'), { roles: managerRoles }],
    ['people', Users, auditPath('/people'), { roles: managerRoles }],
    ['personLedger', BookUser, '/parties'],
    ['payments', Banknote, '/payments'],
    ['reminders', BellRing, '/khata/reminders'],
  ],
  money: [
    ['accounts', Landmark, '/accounts', { roles: managerRoles }],
    ['finance', ChartPie, auditPath('/finance'), { roles: managerRoles }],
    ['books', Scale, '/reports?tab=books', { roles: managerRoles }],
    ['ledger', BookText, '/reports/ledger', { roles: managerRoles }],
    ['overview', LayoutDashboard, '/overview', { roles: managerRoles }],
    ['audit', ClipboardCheck, auditPath(''), { roles: managerRoles }],
    ['full', FileDown, auditPath('/reports'), { roles: managerRoles }],
  ],
  staff: [
    ['staff', UserCog, auditPath('/staff'), { roles: managerRoles }],
    ['security', ShieldAlert, auditPath('/security'), { roles: ['owner'] }],
    ['repairs', Wrench, auditPath('/repairs'), { roles: managerRoles }],
    ['logins', KeyRound, '/more/logins', { roles: ['owner'] }],
  ],
}

/**
 * All reports and downloadable lists, in the order in which they are shown. A report's download has the same name as its `id`.
 */
export const reportCatalogue: ReportEntry[] = reportGroups.flatMap((group) =>
  rowsByGroup[group].map(([id, icon, to, visibility]) => ({
    id,
    group,
    icon,
    to: typeof to === 'string' ? () => to : to,
    download: (downloads as Record<string, Download>)[id],
    ...visibility,
  })),
)

/**
 * Accepts `null` for a session without a user and leaves that case to the visibility filter. The
 * result is a new array in catalogue order, but its entries are the shared catalogue objects, so
 * callers must not change them.
 */
export const visibleReports = (me: Me | null) => reportCatalogue.filter(createVisibilityFilter(me))
