import {
  ArrowDownLeft,
  ArrowUpRight,
  HandCoins,
  Landmark,
  type LucideIcon,
  ReceiptText,
  TrendingDown,
  TrendingUp,
  Undo2,
  Wallet,
} from 'lucide-react'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'
import { useShopQuery } from '../connection/queries.ts'
import { useDashboardQuery, useDayReportQuery, useStockStatusQuery } from '../connection/reads.ts'
import { useIsOwnerOrManager, useTradeLines } from '../connection/session.ts'
import { formatSigned, formatWhole } from '../format/index.ts'
import type { Tone } from '../kit/index.ts'
import { withPeriod } from '../periodFromUrl.ts'
import { type DateRange, presetOfRange, rangeQuery } from '../periods.tsx'
import { stockLink } from '../shell/jobs.ts'
import { fillIn } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

/** One of the figures at the top of the home screen. A tap opens the page at `to`. */
export interface KeyFigure {
  id: string
  to: string
  help: HelpTerm
  icon: LucideIcon
  tone: Tone
  label: TextKey
  figure: number | null | undefined
  note?: string | undefined
  /** Shown with a minus, in the colour for money to pay. */
  negative?: boolean
  /** The figure is a count, not an amount. */
  isCount?: boolean
}

/** Formats a figure. Shows "—" while it is loading, so that nobody reads it as zero. */
export const glanceFigure = ({ figure, negative, isCount }: KeyFigure) =>
  figure == null ? '—' : `${negative ? '−' : ''}${isCount ? figure : formatWhole(figure)}`

export const dayReportPath = (range: DateRange) => withPeriod('/hisaab', range)

/**
 * Returns the period for a link to the audit. Only today and yesterday are sent by name, because "this week" means other days
 * there.
 */
function auditPeriodQuery(range: DateRange, datesQuery: string) {
  const preset = presetOfRange(range)
  return preset === 'today' || preset === 'yesterday' ? `preset=${preset}` : `preset=custom&${datesQuery}`
}

export const auditPeriodParams = (range: DateRange) =>
  auditPeriodQuery(range, `from=${range.from}&to=${range.to}`)

/** Loads the reports from which the home screen takes its figures. `failed` is the first request that has failed. */
function useGlanceReports(range: DateRange) {
  const mayManage = useIsOwnerOrManager()
  const { devices: sellsUnits } = useTradeLines()
  const auditPeriod = auditPeriodQuery(range, rangeQuery(range))
  const dashboard = useDashboardQuery()
  const dayReport = useDayReportQuery(range)
  const overview = useShopQuery(mayManage ? `/api/v1/shop-audit/overview?${auditPeriod}` : null)
  const stockStatus = useStockStatusQuery('', !sellsUnits)
  return {
    dashboard: dashboard.data,
    day: dayReport.data,
    overview: overview.data,
    stockStatus: stockStatus.data,
    failed: [dashboard, dayReport, overview, stockStatus].find(({ data, error }) => error && !data),
  }
}

/** Returns the figures for the home screen, and the first request that has failed. */
export function useGlance(range: DateRange) {
  const { pick } = useUiLanguage()
  const mayManage = useIsOwnerOrManager()
  const tradeLines = useTradeLines()
  const { dashboard, day: dayReport, overview, stockStatus, failed: failedRequest } = useGlanceReports(range)

  const formatLabelledAmount = (label: TextKey, amount = 0) =>
    fillIn(`${pick(label)} {{n}}`, { n: formatSigned(amount) })
  const signedFigure = (figure?: number | null) => ({ figure, negative: (figure ?? 0) < 0 })
  const isLoss = (dayReport?.profit ?? 0) < 0
  const items: (KeyFigure | false)[] = [
    {
      id: 'sales',
      label: 'home.sales',
      help: 'counter.glance.sales',
      icon: HandCoins,
      tone: 'sell',
      to: dayReportPath(range),
      figure: dayReport?.sales_total,
      note:
        dayReport && tradeLines.devices
          ? fillIn(pick('home.phonesSold'), { n: dayReport.phones_sold })
          : undefined,
    },
    mayManage && {
      id: 'profit',
      label: 'home.profit',
      help: 'counter.glance.profit',
      icon: isLoss ? TrendingDown : TrendingUp,
      tone: isLoss ? 'payable' : 'ok',
      to: `/audit/finance?${auditPeriodParams(range)}`,
      ...signedFigure(dayReport?.profit),
      note: overview && formatLabelledAmount('audit.vsPrevious', overview.previous.net_profit),
    },
    {
      id: 'inHand',
      label: 'counter.inHand',
      help: 'inHand',
      icon: Wallet,
      tone: 'buy',
      to: dayReportPath(range),
      ...signedFigure(dayReport?.cash_net),
      note:
        overview &&
        `${formatLabelledAmount('audit.moneyIn', overview.money.inflows)} · ${formatLabelledAmount('audit.moneyOut', overview.money.outflows)}`,
    },
    mayManage
      ? {
          id: 'cashBank',
          label: 'audit.cashBank',
          help: 'counter.glance.cashBank',
          icon: Landmark,
          tone: 'repair',
          to: '/more/cash',
          ...signedFigure(dashboard?.cash_in_hand),
          note: pick('audit.now'),
        }
      : {
          id: 'cashBank',
          label: 'home.todayCash',
          help: 'counter.glance.todayCashBank',
          icon: Landmark,
          tone: 'repair',
          to: dayReportPath(range),
          ...signedFigure(dashboard?.today_cash),
          note: dashboard && formatLabelledAmount('home.todayBank', dashboard.today_bank),
        },
    {
      id: 'toGet',
      label: 'counter.toGet',
      help: 'counter.glance.toGet',
      icon: ArrowDownLeft,
      tone: 'receivable',
      to: '/khata?f=get',
      figure: dashboard?.receivable,
      note: overview && formatLabelledAmount('audit.receivedInPeriod', overview.debt.received_in_period),
    },
    {
      id: 'toGive',
      label: 'counter.toGive',
      help: 'counter.glance.toGive',
      icon: ArrowUpRight,
      tone: 'payable',
      to: '/khata?f=give',
      figure: dashboard?.payable,
    },
    {
      id: 'inStock',
      help: 'counter.glance.inStock',
      tone: 'stock',
      isCount: true,
      ...stockLink(tradeLines),
      label: 'home.inStock',
      figure: tradeLines.devices ? dashboard?.stock_count : stockStatus?.items.on_hand,
      note: dashboard?.stock_worth ? formatLabelledAmount('home.worth', dashboard.stock_worth) : undefined,
    },
    {
      id: 'returns',
      help: 'ret.home',
      icon: Undo2,
      tone: 'return',
      to: '/returns',
      isCount: true,
      label: 'ret.homeLabel',
      figure: dashboard?.returns_month,
      note: dashboard && fillIn(pick('ret.homeToday'), { n: dashboard.returns_today }),
    },
    {
      id: 'expenses',
      label: 'home.expenses',
      help: 'counter.glance.expenses',
      icon: ReceiptText,
      tone: 'expense',
      to: '/expenses',
      ...signedFigure(dayReport?.expenses),
    },
  ]
  return { items: items.filter((item) => item !== false), failed: failedRequest }
}
