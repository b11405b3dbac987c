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
import type { Role } from '../../../contract/users/users.ts'
import { onDays } from '../../foundation/askedPeriod.ts'
import type { TradeLines } from '../../foundation/connection/session.ts'
import type { DocumentRequest } from '../../foundation/documents/files.ts'
import { DeviceIcon } from '../../foundation/kit/DeviceIcon.tsx'
import { type DateRange, rangeQuery } from '../../foundation/periods.tsx'
import type { TextValue } from '../../foundation/text/translator.ts'

export const reportGroups = ['daily', 'sales', 'stock', 'people', 'money', 'staff'] as const
export type ReportGroup = (typeof reportGroups)[number]

export interface Download {
  path: (range: DateRange) => DocumentRequest['path']
  /** Of the saved file, without its ending. */
  name: string
}

export interface ReportEntry {
  /** Its title is the text `hub.r.<id>.t`, its description `hub.r.<id>.d`. */
  id: string
  /** In place of that description. */
  hint?: TextValue
  group: ReportGroup
  icon: LucideIcon
  to: (range: DateRange) => string
  download?: Download
  /** Only for the owner and managers. */
  managers?: boolean
  ownerOnly?: boolean
  /** Only in a business of several shops. */
  branches?: boolean
  /** Only in a shop that trades devices. */
  units?: boolean
  accessoryLine?: boolean
}

/** The files that the hub and the report tabs offer. */
export const downloads = {
  day: { name: 'hisaab', path: (range) => `/api/v1/exports/day?${rangeQuery(range)}` },
  khata: { name: 'udhaar-khata', path: () => '/api/v1/exports/khata' },
  sales: { name: 'sales', path: (range) => `/api/v1/exports/sales?${rangeQuery(range)}` },
  purchases: { name: 'purchases', path: (range) => `/api/v1/exports/purchases?${rangeQuery(range)}` },
  expenses: { name: 'expenses', path: (range) => `/api/v1/exports/expenses?${rangeQuery(range)}` },
  profit: { name: 'profit-loss', path: (range) => `/api/v1/exports/profit-loss?${rangeQuery(range)}` },
  top: { name: 'best-sellers', path: (range) => `/api/v1/exports/top-sellers?${rangeQuery(range)}` },
  estimate: { name: 'estimate', path: () => '/api/v1/exports/forecast' },
  stock: { name: 'stock', path: () => '/api/v1/exports/stock' },
  worth: { name: 'stock-worth', path: () => '/api/v1/exports/stock-summary' },
  itemSheet: { name: 'stock-item-wise', path: () => '/api/v1/exports/stock-cost' },
  oldStock: { name: 'old-stock', path: () => '/api/v1/exports/stock-ageing' },
  people: { name: 'people', path: () => '/api/v1/exports/parties' },
} satisfies Record<string, Download>

type Flag = 'managers' | 'ownerOnly' | 'branches' | 'units' | 'accessoryLine'
type Row = [id: string, icon: LucideIcon, to: string | ReportEntry['to'], ...flags: Flag[]]

/** A page that opens on the hub's days. */
const dated = (path: string) => (range: DateRange) => onDays(path, range)
// Always `custom`, so that the audit opens on exactly these days.
const audit =
  (section: string) =>
  ({ from, to }: DateRange) =>
    `/audit${section}?preset=custom&from=${from}&to=${to}`

const rows: Record<ReportGroup, Row[]> = {
  daily: [
    ['day', CalendarCheck, dated('/hisaab')],
    ['tally', ClipboardList, '/stock/summary', 'units'],
    ['khata', BookOpen, '/khata'],
    ['sales', Receipt, '/sales'],
    ['purchases', ShoppingBag, '/purchases'],
    ['lending', HandCoins, audit('/lending'), 'managers'],
    ['cash', Wallet, '/more/cash', 'managers'],
    ['expenses', Coins, dated('/expenses'), 'managers'],
    ['returns', Undo2, '/returns'],
  ],
  sales: [
    ['profit', TrendingUp, '/reports?tab=profit', 'managers'],
    ['top', Trophy, '/reports?tab=top', 'managers'],
    ['salesAudit', ChartColumn, audit('/sales'), 'managers'],
    ['bills', FileCheck, audit('/bills'), 'managers'],
    ['returnsReport', RotateCcw, audit('/returns'), 'managers'],
    ['products', Package, audit('/products'), 'managers'],
    ['prices', BadgePercent, '/reports?tab=prices', 'managers', 'units'],
    ['estimate', Telescope, '/reports?tab=estimate', 'managers', 'units'],
    ['invoices', Files, '/invoices'],
    ['installments', CalendarClock, '/installments'],
  ],
  stock: [
    ['stock', DeviceIcon, '/stock', 'units'],
    ['worth', Gem, '/stock/summary', 'units'],
    ['itemSheet', Table2, '/stock/summary', 'units'],
    ['oldStock', Hourglass, '/reports?tab=old', 'managers', 'units'],
    ['byType', Boxes, '/reports?tab=types', 'managers', 'units'],
    ['stockAudit', PackageSearch, audit('/stock'), 'managers', 'units'],
    ['count', ScanBarcode, '/stock/count', 'managers'],
    ['items', Cable, '/accessories/reports', 'accessoryLine'],
    ['transfers', Truck, '/transfers', 'managers', 'branches'],
  ],
  people: [
    ['balances', ArrowLeftRight, '/balances', 'managers'],
    ['ageing', Layers, audit('/udhaar'), 'managers'],
    ['people', Users, audit('/people'), 'managers'],
    ['personLedger', BookUser, '/parties'],
    ['payments', Banknote, '/payments'],
    ['reminders', BellRing, '/khata/reminders'],
  ],
  money: [
    ['accounts', Landmark, '/accounts', 'managers'],
    ['finance', ChartPie, audit('/finance'), 'managers'],
    ['books', Scale, '/reports?tab=books', 'managers'],
    ['ledger', BookText, dated('/reports/ledger'), 'managers'],
    ['overview', LayoutDashboard, '/overview', 'managers'],
    ['audit', ClipboardCheck, audit(''), 'managers'],
    ['full', FileDown, audit('/reports'), 'managers'],
  ],
  staff: [
    ['staff', UserCog, audit('/staff'), 'managers'],
    ['security', ShieldAlert, audit('/security'), 'ownerOnly'],
    ['repairs', Wrench, audit('/repairs'), 'managers'],
    ['logins', KeyRound, '/more/logins', 'ownerOnly'],
  ],
}

/** Every report and sheet of the software, in the order of the hub. A row has the download of its own name. */
export const reportCatalogue: ReportEntry[] = reportGroups.flatMap((group) =>
  rows[group].map(([id, icon, to, ...flags]) => ({
    id,
    group,
    icon,
    to: typeof to === 'string' ? () => to : to,
    download: (downloads as Record<string, Download>)[id],
    ...Object.fromEntries(flags.map((flag) => [flag, true])),
  })),
)

/** Payments are not among them, and staff see no purchases there. */
const allBills = {
  en: 'Sales, purchases, returns and repairs in one list.',
  roman: 'Sale, khareedari, wapsi aur repair ek hi list mein.',
  ur: 'فروخت، خریداری، واپسی اور مرمت ایک ہی لسٹ میں۔',
}
const billsForStaff = {
  en: 'Sales, returns and repairs in one list.',
  roman: 'Sale, wapsi aur repair ek hi list mein.',
  ur: 'فروخت، واپسی اور مرمت ایک ہی لسٹ میں۔',
}
/** Sums of sums, as in the profit and loss, open nothing. */
const auditOfAll = {
  en: 'The whole shop checked figure by figure; the main amounts open the list behind them.',
  roman: 'Poori dukaan ka ek ek hindsa check; khaas raqmein dabane par un ki list khulti hai.',
  ur: 'پوری دکان کا ایک ایک ہندسہ چیک؛ خاص رقمیں دبانے پر ان کی فہرست کھلتی ہے۔',
}

/** Their sums by kind stand in the audit. */
const eachExpense = {
  en: 'Every shop expense of the dates picked, with its kind.',
  roman: 'Chuni hui tareekhon mein dukaan ka har kharcha, apni qisam ke sath.',
  ur: 'چنی ہوئی تاریخوں میں دکان کا ہر خرچہ، اپنی قسم کے ساتھ۔',
}

/** The page tells when, and not what was written. */
const whoWasReminded = {
  en: 'Who is to be reminded on WhatsApp, and when he last was.',
  roman: 'WhatsApp par kis ko yaad dilana hai, aur aakhri baar kab dilaya.',
  ur: 'واٹس ایپ پر کس کو یاد دلانا ہے، اور آخری بار کب دلایا۔',
}

/** The page takes what went out from what came in: that is not the cash in hand. */
const dayOfAll = {
  en: 'Sales, purchases, money in and out and what was left, for the dates picked.',
  roman: 'Chuni hui tareekhon ki sale, khareedari, aayi gayi raqam aur kitna bacha.',
  ur: 'چنی ہوئی تاریخوں کی فروخت، خریداری، آئی گئی رقم اور کتنا بچا۔',
}

/** Staff get no other day. */
const dayForStaff = {
  en: "Today's sales, money in and out and what was left.",
  roman: 'Aaj ki sale, aayi gayi raqam aur kitna bacha.',
  ur: 'آج کی فروخت، آئی گئی رقم اور کتنا بچا۔',
}

/** What somebody deleted is told to the owner alone. */
const staffForManagers = {
  en: 'Sales, discounts, purchases and expenses by staff member.',
  roman: 'Staff mein kis ne kitna becha, kitni riayat di, kya khareeda aur kitna kharch kiya.',
  ur: 'عملے میں کس نے کتنا بیچا، کتنی رعایت دی، کیا خریدا اور کتنا خرچ کیا۔',
}

export const visibleReports = (
  role: Role | undefined,
  shops: number,
  lines: Pick<TradeLines, 'devices' | 'accessories'>,
) => {
  const mayManage = role === 'owner' || role === 'manager'
  return reportCatalogue
    .filter(
      (report) =>
        (!report.managers || mayManage) &&
        (!report.ownerOnly || role === 'owner') &&
        (!report.branches || shops > 1) &&
        (!report.units || lines.devices) &&
        (!report.accessoryLine || lines.accessories),
    )
    .map((report): ReportEntry => {
      if (report.id === 'invoices') return { ...report, hint: mayManage ? allBills : billsForStaff }
      if (report.id === 'reminders') return { ...report, hint: whoWasReminded }
      if (report.id === 'audit') return { ...report, hint: auditOfAll }
      if (report.id === 'expenses') return { ...report, hint: eachExpense }
      if (report.id === 'day') return { ...report, hint: mayManage ? dayOfAll : dayForStaff }
      if (report.id === 'staff' && role !== 'owner') return { ...report, hint: staffForManagers }
      // Its own description promises the cost, which staff don't get.
      if (report.id === 'itemSheet' && !mayManage) return { ...report, hint: 'ledgerRep.staffHint' }
      return report
    })
}
