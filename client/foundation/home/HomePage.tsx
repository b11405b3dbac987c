import {
  ChartColumn,
  ClipboardCheck,
  ClipboardList,
  DatabaseBackup,
  LayoutDashboard,
  type LucideIcon,
  Palette,
  Search,
  ShieldAlert,
  ShieldCheck,
  Sparkles,
} from 'lucide-react'
import { useState } from 'react'
import { Link, useNavigate } from 'react-router'
import type { HelpTerm } from '../../help/terms.ts'
import { useShopQuery } from '../connection/queries.ts'
import { useAiStatusQuery, useDashboardQuery, useTallyAccessQuery } from '../connection/reads.ts'
import { useActiveShop, useIsOwnerOrManager, useSession, useTradeLines } from '../connection/session.ts'
import { partOfDay } from '../format/dates.ts'
import {
  DirChevron,
  HelpButton,
  LoadState,
  Notice,
  SquareButton,
  Text,
  type Tone,
  tints,
} from '../kit/index.ts'
import { useAppearance } from '../look/appearance.ts'
import { usePageTitle } from '../pageTitle.ts'
import { PeriodPicker, rangeOfPreset, useCurrentPeriodState } from '../periods.tsx'
import { ScanButton } from '../scan/index.ts'
import { useMainScreens } from '../shell/jobs.ts'
import { fillIn, type TextValue, withValues } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { AttendanceCard } from './AttendanceCard.tsx'
import { Attention } from './Attention.tsx'
import { CardWithHelp, wholeCardLinkClass } from './CardWithHelp.tsx'
import { GlanceBlock } from './GlanceBlock.tsx'
import { auditPeriodParams, dayReportPath, useGlance } from './glance.ts'
import { FastActions, MainActions } from './HomeActions.tsx'
import { HomeCharts } from './HomeCharts.tsx'
import { HomeSectionHeading } from './HomeSectionHeading.tsx'
import { TrendCharts } from './TrendCharts.tsx'

export function HomePage() {
  const isProvider = useSession(({ me }) => me?.user.is_superuser)
  const shop = useActiveShop()
  if (shop || !isProvider) return <ShopHome />
  // The provider has no shop, so his home screen only links to his own pages.
  return <LinkCard to="/control" icon={ShieldCheck} title="admin.title" hint="admin.newShop" />
}

/** The home screen of a shop: its main screens one tap away, and its most important figures. */
function ShopHome() {
  const layout = useAppearance((look) => look.dashboardLayout)
  const mayManage = useIsOwnerOrManager()
  const screens = useMainScreens()
  const [chosenRange, setChosenRange] = useCurrentPeriodState(useState(() => rangeOfPreset('today')))
  const range = mayManage ? chosenRange : rangeOfPreset('today')
  const { items: keyFigures, failed: failedRequest } = useGlance(range)
  const { data: dashboard } = useDashboardQuery()
  const { data: aiStatus } = useAiStatusQuery()
  const auditPath = `/audit?${auditPeriodParams(range)}`
  return (
    <div className="flex flex-col gap-4">
      <Greeting />
      {Boolean(dashboard?.missing_backups) && (
        <Notice
          tone="payable"
          icon={<DatabaseBackup size={20} />}
          title={withValues('counter.missingBackups', { n: dashboard!.missing_backups })}
        />
      )}
      <HomeSearch />
      {/* On a wide screen, the side panel contains these links. */}
      <div className="flex flex-col gap-4 wide:hidden">
        <MainActions screens={screens.slice(0, 2)} layout={layout} />
        <FastActions screens={screens.slice(2)} layout={layout} />
      </div>
      {mayManage && (
        <div data-testid="home-big-reports" className="grid two-across gap-2.5">
          <LinkCard
            testid="home-overview"
            to="/overview"
            icon={LayoutDashboard}
            title="ov.title"
            hint="home.ovHint"
            tone="buy"
            isHalfWidth
          />
          <LinkCard
            testid="home-audit"
            to={auditPath}
            icon={ClipboardCheck}
            title="audit.title"
            hint="home.auditHint"
            isHalfWidth
          />
        </div>
      )}
      <section className="space-y-2.5">
        <HomeSectionHeading
          text="home.glance"
          help="counter.glanceAll"
          to={mayManage ? auditPath : dayReportPath(range)}
        />
        {mayManage && <PeriodPicker size="sm" value={range} onChange={setChosenRange} />}
        <GlanceBlock keyFigures={keyFigures} layout={layout} />
        {failedRequest && <LoadState error={failedRequest.error} retry={failedRequest.refetch} />}
        <OwnerRequests />
        {dashboard?.sales_7d && <HomeCharts figures={dashboard} range={range} />}
      </section>
      <TrendCharts />
      <AttendanceCard />
      {aiStatus?.configured && (
        <LinkCard
          to="/assistant"
          icon={Sparkles}
          title="ai.homeTitle"
          hint="ai.homeHint"
          help="counter.ai"
          tone="stock"
        />
      )}
      {mayManage && (
        <LinkCard
          to="/reports?tab=profit"
          icon={ChartColumn}
          title="counter.reportTitle"
          hint="counter.reportHint"
          help="counter.reports"
        />
      )}
      {dashboard && <Attention figures={dashboard} />}
    </div>
  )
}

function Greeting() {
  const { pick, cls, ur } = useUiLanguage()
  const name = useSession((session) => session.me?.user.name)
    ?.trim()
    .split(/\s+/)[0]
  const greeting = pick(`home.greet.${partOfDay()}`)
  usePageTitle('nav.home')
  return (
    <header className="@container">
      <div className="flex items-center gap-0.5">
        <h1 className={`font-bold ${cls('xl')}`}>
          {name ? `${greeting}${ur ? '، ' : ', '}${name}` : greeting}
        </h1>
        <HelpButton term="counter.home" />
        <Link
          to="/more/appearance"
          className={`ms-auto flex min-h-11 min-w-11 shrink-0 items-center justify-center gap-1.5 rounded-full px-2 text-muted hover:shade ${cls('sm')}`}
        >
          <Palette size={18} />
          <span className="@max-[22rem]:sr-only">{pick('look.title')}</span>
        </Link>
      </div>
      <Text text="home.sub" size="sm" tone="muted" />
    </header>
  )
}

function HomeSearch() {
  const { pick, cls, dir } = useUiLanguage()
  const navigate = useNavigate()
  const { devices: sellsUnits, mobiles: sellsMobiles } = useTradeLines()
  const [searchText, setSearchText] = useState('')
  const runSearch = (search: string) =>
    navigate(`${sellsUnits ? '/stock' : '/accessories'}?q=${encodeURIComponent(search.trim())}`)
  return (
    <form
      role="search"
      className="flex flex-wrap items-center gap-1.5"
      onSubmit={(event) => {
        event.preventDefault()
        runSearch(searchText)
      }}
    >
      <input
        inputMode="search"
        enterKeyHint="search"
        dir={searchText ? 'auto' : dir}
        value={searchText}
        onChange={(event) => setSearchText(event.target.value)}
        aria-label={pick('common.search')}
        placeholder={pick('counter.search')}
        className={`min-h-14 w-0 flex-1 basis-28 rounded-control border border-edge bg-surface ps-3 text-ink outline-none placeholder:text-muted focus:border-emerald-deep focus:ring-2 focus:ring-emerald/25 ${cls('md')}`}
      />
      <HelpButton term="counter.search" size="sm" />
      {sellsMobiles && <ScanButton size="sm" onImei={runSearch} />}
      <SquareButton icon={<Search size={20} />} text="common.search" onClick={() => runSearch(searchText)} />
    </form>
  )
}

/** Links to requests that only the owner can decide: new devices, and access to the stock tally. */
function OwnerRequests() {
  const { pick, cls } = useUiLanguage()
  const isOwner = useSession((session) => session.me?.user.role === 'owner')
  const { data: security } = useShopQuery(isOwner ? '/api/v1/security' : null, {
    nullIfMissing: true,
  })
  const { data: tally } = useTallyAccessQuery(isOwner)
  const tallyRequestCount = tally?.requests?.filter(({ status }) => status === 'pending').length
  const requests = [
    ['home-device-asks', '/more/security', 'sec.homeAsks', security?.pending, ShieldAlert],
    ['home-tally-asks', '/stock/summary', 'tally.homeAsks', tallyRequestCount, ClipboardList],
  ] as const
  return requests.map(
    ([testid, to, text, n, Icon]) =>
      isOwner &&
      !!n && (
        <Link
          key={testid}
          to={to}
          data-testid={testid}
          className={`flex min-h-14 items-center gap-3 rounded-card px-4 py-2 font-semibold hover:shade ${tints.gold} ${cls('md')}`}
        >
          <Icon size={20} className="shrink-0" />
          <span className="flex-1">{fillIn(pick(text), { n })}</span>
          <DirChevron />
        </Link>
      ),
  )
}

interface LinkCardProps {
  to: string
  icon: LucideIcon
  title: TextValue
  hint: TextValue
  help?: HelpTerm
  tone?: Tone
  /** The card shares its row with another one. So on a phone, its icon is above the text. */
  isHalfWidth?: boolean
  testid?: string
}

/** A card that links to a larger report or to the assistant. */
const LinkCard = ({
  to,
  icon: Icon,
  title,
  hint,
  help,
  tone = 'ok',
  isHalfWidth = false,
  testid,
}: LinkCardProps) => (
  <CardWithHelp
    {...(testid && { testid })}
    className={`card flex gap-x-3 gap-y-2 p-3 ${isHalfWidth ? 'flex-col wide:flex-row wide:items-center' : 'items-center'}`}
  >
    <span className={`grid size-11 shrink-0 place-items-center rounded-control ${tints[tone]}`}>
      <Icon size={22} />
    </span>
    <div className="min-w-0 flex-1 space-y-0.5">
      <div className="flex items-center">
        <Link to={to} className={wholeCardLinkClass}>
          <Text text={title} bold />
        </Link>
        {help && <HelpButton term={help} size="sm" />}
      </div>
      <Text text={hint} size="sm" tone="muted" />
    </div>
    <DirChevron className={`text-muted ${isHalfWidth ? 'hidden wide:block' : ''}`} />
  </CardWithHelp>
)
