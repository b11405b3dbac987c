/*
 * Shows the provider how much the shops use the product, in two tabs: an overview with counts and
 * a list of shops. The selected tab is kept in the address and not in component state, so it
 * survives a reload. Only the selected tab's component is mounted, and the overview fetches its
 * counts itself.
 */
import { useSearchParams } from 'react-router'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { formatNumber } from '../foundation/format/index.ts'
import {
  Card,
  LoadState,
  PageHeader,
  SegmentedChoice,
  Text,
  Figure as UsageTile,
  WithHelp,
} from '../foundation/kit/index.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { UsageShopList } from './UsageShopList.tsx'

/**
 * `as const` keeps the values as literals, so the chosen tab can't be an arbitrary string.
 */
const tabs = [
  { value: 'overview', text: 'prov.tab.overview' },
  { value: 'shops', text: 'prov.tab.shops' },
] as const

/** Shows how many shops use Veltora, and whether they use the provider's server or one of their own. */
export function ProviderPage() {
  // `setParams` with an object replaces the whole query string, so a second parameter would be
  // lost on a change of tab unless it is passed along.
  const [params, setParams] = useSearchParams()
  // Everything except `shops` leads to the overview. A missing parameter and `?tab=x` therefore
  // open a valid tab.
  const tab = params.get('tab') === 'shops' ? 'shops' : 'overview'
  return (
    <div data-testid="provider-page" className="mx-auto max-w-2xl space-y-4">
      <PageHeader title="prov.title" help="provider.page" />
      <WithHelp help="provider.tabs">
        <SegmentedChoice options={tabs} value={tab} onChange={(chosenTab) => setParams({ tab: chosenTab })} />
      </WithHelp>
      {tab === 'shops' ? <UsageShopList /> : <UsageOverview />}
      <Text text="admin.only" size="sm" tone="muted" />
    </div>
  )
}

function UsageOverview() {
  const { pick } = useUiLanguage()
  const { data, error, refetch } = useShopQuery('/api/v1/admin/business/overview')
  // Covers both loading and failure, because `data` is missing in either case. Once there are
  // counts, they stay on screen even if a later reload fails.
  if (!data) return <LoadState error={error} retry={refetch} />
  // The current count becomes the main figure. The counts for today and for seven days share the
  // note below it.
  const { online_now, active_today, active_7d, cloud, local } = data.counts
  return (
    <div data-testid="prov-overview" className="space-y-3">
      <UsageTile
        isMain
        tone="ok"
        label="prov.onlineNow"
        help="provider.onlineNow"
        value={formatNumber(online_now)}
        note={`${pick('prov.activeToday')} ${formatNumber(active_today)} · ${pick('prov.active7')} ${formatNumber(active_7d)}`}
      />
      <Card title="prov.usage" help="provider.usage">
        <div className="grid grid-cols-2 gap-2">
          <UsageTile label="prov.cloud" help="provider.cloud" value={formatNumber(cloud)} />
          <UsageTile label="prov.local" help="provider.local" value={formatNumber(local)} />
        </div>
      </Card>
    </div>
  )
}
