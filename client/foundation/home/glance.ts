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
import { withSign } from '../../../contract/money.ts'
import type { DashboardFigures } from '../../../contract/reports/dashboard.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'
import { useShopQuery } from '../connection/queries.ts'
import { useDashboardQuery, useDayReportQuery, useStockStatusQuery } from '../connection/reads.ts'
import { useIsOwnerOrManager, useTradeLines } from '../connection/session.ts'
import { formatReportNumber, formatWhole } from '../format/index.ts'
import type { Tone } from '../kit/index.ts'
import { withPeriod } from '../periodFromUrl.ts'
import { type DateRange, presetOfRange, rangeQuery } from '../periods.tsx'
import { stockLink } from '../shell/jobs.ts'
import { fillIn } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

export interface GlanceItem {
  id: string
  to: string
  help: HelpTerm
  icon: LucideIcon
  tone: Tone
  label: TextKey
  figure: number | null | undefined
  sub?: string | undefined
  /** Shown with a minus, in the colour for money to pay. */
  negative?: boolean
  /** The figure is a count, not an amount. */
  plain?: boolean
}

/** Formats a figure. Shows "—" while it is loading, so that nobody reads it as zero. */
export const glanceFigure = ({ figure, negative, plain }: GlanceItem) =>
  figure == null ? '—' : withSign(Boolean(negative), plain ? `${figure}` : formatWhole(figure))

export const dayLink = (range: DateRange) => withPeriod('/hisaab', range)

/**
 * Returns the period for a link to the audit. Only today and yesterday are sent by name, because "this week" means other days
 * there.
 */
function namedOr(range: DateRange, days: string) {
  const preset = presetOfRange(range)
  return preset === 'today' || preset === 'yesterday' ? `preset=${preset}` : `preset=custom&${days}`
}

export const auditLinkPeriod = (range: DateRange) => namedOr(range, `from=${range.from}&to=${range.to}`)

/** The value of all goods: at cost for managers, at the asking price for others. */
export const stockWorth = (dashboard?: DashboardFigures) =>
  dashboard?.stock_value_cost ?? dashboard?.stock_value_asking ?? 0

/** Returns the figures for the home screen, and the first request that has failed. */
export function useGlance(range: DateRange) {
  const { pick } = useUiLanguage()
  const mayManage = useIsOwnerOrManager()
  const lines = useTradeLines()
  const auditPeriod = namedOr(range, rangeQuery(range))
  const now = useDashboardQuery()
  const ofDay = useDayReportQuery(range)
  const compared = useShopQuery(mayManage ? `/api/v1/shop-audit/overview?${auditPeriod}` : null)
  const stock = useStockStatusQuery('', !lines.devices)
  const [{ data: dashboard }, { data: day }, { data: overview }, { data: status }] = [
    now,
    ofDay,
    compared,
    stock,
  ]
  const failed = [now, ofDay, compared, stock].find(({ data, error }) => error && !data)

  // Use a non-breaking space, so that a minus and its number stay on the same line.
  const told = (label: TextKey, amount = 0) =>
    fillIn(`${pick(label)} {{n}}`, { n: formatReportNumber(amount).replace(' ', '\u00a0') })
  const signed = (figure?: number | null) => ({ figure, negative: (figure ?? 0) < 0 })
  const isLoss = (day?.profit ?? 0) < 0
  const worth = stockWorth(dashboard)
  const items: (GlanceItem | false)[] = [
    {
      id: 'sales',
      label: 'home.sales',
      help: 'counter.glance.sales',
      icon: HandCoins,
      tone: 'sell',
      to: dayLink(range),
      figure: day?.sales_total,
      sub:
        day && lines.devices ? fillIn(`${pick('ov.phonesSold')}: {{n}}`, { n: day.phones_sold }) : undefined,
    },
    mayManage && {
      id: 'profit',
      label: 'home.profit',
      help: 'counter.glance.profit',
      icon: isLoss ? TrendingDown : TrendingUp,
      tone: isLoss ? 'payable' : 'ok',
      to: `/audit/finance?${auditLinkPeriod(range)}`,
      ...signed(day?.profit),
      sub: overview && told('audit.vsPrevious', overview.previous.net_profit),
    },
    {
      id: 'inHand',
      label: 'counter.inHand',
      help: 'inHand',
      icon: Wallet,
      tone: 'buy',
      to: dayLink(range),
      ...signed(day?.cash_net),
      sub:
        overview &&
        `${told('audit.moneyIn', overview.money.inflows)} · ${told('audit.moneyOut', overview.money.outflows)}`,
    },
    mayManage
      ? {
          id: 'cashBank',
          label: 'audit.cashBank',
          help: 'counter.glance.cashBank',
          icon: Landmark,
          tone: 'repair',
          to: '/more/cash',
          ...signed(dashboard?.cash_in_hand),
          sub: pick('audit.now'),
        }
      : {
          id: 'cashBank',
          label: 'home.cashToday',
          help: 'counter.glance.todayCashBank',
          icon: Landmark,
          tone: 'repair',
          to: dayLink(range),
          ...signed(dashboard?.today_cash),
          sub:
            dashboard &&
            told('home.todayBank', dashboard.today_bank) +
              (dashboard.today_on_its_way
                ? ` · ${told('home.todayOnItsWay', dashboard.today_on_its_way)}`
                : ''),
        },
    {
      id: 'toGet',
      label: 'counter.toGet',
      help: 'counter.glance.toGet',
      icon: ArrowDownLeft,
      tone: 'receivable',
      to: '/khata?f=get',
      figure: dashboard?.receivable,
      sub: overview && told('audit.udhaarReceived', overview.debt.received_in_period),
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
      plain: true,
      ...stockLink(lines),
      label: 'home.inStock',
      figure: lines.devices ? dashboard?.stock_count : status?.items.on_hand,
      sub: worth
        ? told('home.worth', worth) +
          (lines.devices && lines.accessories ? ` ${pick('home.withAccessories')}` : '')
        : undefined,
    },
    {
      id: 'returns',
      help: 'ret.home',
      icon: Undo2,
      tone: 'return',
      to: '/returns',
      plain: true,
      label: 'ret.homeLabel',
      figure: dashboard?.returns_month,
      sub: dashboard && fillIn(pick('ret.homeToday'), { n: dashboard.returns_today }),
    },
    {
      id: 'expenses',
      label: 'home.expenses',
      help: 'counter.glance.expenses',
      icon: ReceiptText,
      tone: 'expense',
      to: withPeriod('/expenses', range),
      ...signed(day?.expenses),
    },
  ]
  return { items: items.filter((item) => item !== false), failed }
}
