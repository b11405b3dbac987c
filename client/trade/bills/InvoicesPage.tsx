import { type LucideIcon, PackagePlus, ShoppingCart, Undo2, Wrench } from 'lucide-react'
import { memo } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { InvoiceRow } from '../../../contract/reports/invoices.ts'
import { invoiceGroups } from '../../../contract/reports/values.ts'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { formatDate, formatMoney } from '../../foundation/format/index.ts'
import { useHistoryState } from '../../foundation/historyState.ts'
import {
  Badge,
  type BadgeTone,
  Column,
  Columns,
  DotSeparated,
  Figure,
  Figures,
  ListRow,
  MoneyAmount,
  PageHeader,
  SearchBox,
  Tabs,
  Text,
  type Tone,
  tints,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { usePeriodFromUrl } from '../../foundation/periodFromUrl.ts'
import { PeriodPicker, rangeOfPreset, useCurrentPeriodState } from '../../foundation/periods.tsx'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'

const invoiceKinds: Record<
  InvoiceRow['kind'],
  { text: TextKey; icon: LucideIcon; tone: Tone; pagePath: (row: InvoiceRow) => string }
> = {
  sale: { text: 'inv.kind.sale', icon: ShoppingCart, tone: 'sell', pagePath: ({ id }) => `/sales/${id}` },
  purchase: {
    text: 'inv.kind.purchase',
    icon: PackagePlus,
    tone: 'buy',
    pagePath: ({ id }) => `/purchases/${id}`,
  },
  sale_return: {
    text: 'inv.kind.sale_return',
    icon: Undo2,
    tone: 'return',
    pagePath: ({ ref_id }) => `/sales/${ref_id}`,
  },
  purchase_return: {
    text: 'inv.kind.purchase_return',
    icon: Undo2,
    tone: 'return',
    pagePath: ({ ref_id }) => `/purchases/${ref_id}`,
  },
  repair: { text: 'inv.kind.repair', icon: Wrench, tone: 'repair', pagePath: ({ id }) => `/repairs/${id}` },
}

const invoiceStateTones: Record<InvoiceRow['state'], BadgeTone> = {
  due: 'warn',
  paid: 'ok',
  open: 'ink',
  returned: 'muted',
  void: 'muted',
}

const toTabOptions = (values: string[], labelOf: (value: string) => TextKey) => [
  { value: '', text: 'common.all' as const },
  ...values.map((value) => ({ value, text: labelOf(value) })),
]

/** The highest number of bills shown. A busy shop has more in a month. */
const maxRows = 200

/** Lists all bills of the shop for a period, or searches through all of them. */
export function InvoicesPage() {
  const { pick, cls } = useUiLanguage()
  const maySeePurchases = useIsOwnerOrManager()
  const [params] = useSearchParams()
  const [period, setPeriod] = useCurrentPeriodState(
    useHistoryState('period', usePeriodFromUrl() ?? rangeOfPreset('month')),
  )
  const [kind, setKind] = useHistoryState(
    'kind',
    invoiceGroups.find((group) => group === params.get('kind')) ?? '',
  )
  const [state, setState] = useHistoryState('state', '')
  const [search, setSearch] = useHistoryState('q', '')
  const q = useDebouncedText(search).trim()

  const query = queryString({
    ...(q ? { q } : { date_from: period.from, date_to: period.to }),
    kind,
    state,
    limit: maxRows,
  })
  const { data, error, refetch } = useShopQuery(`/api/v1/invoices${query}`, {
    search: q !== '',
  })
  const rows = data?.rows
  return (
    <div className="space-y-2 wide:space-y-3">
      <PageHeader title="inv.title" help="invoices.page" />
      <Text text="inv.hint" size="sm" tone="muted" />
      <SearchBox value={search} onChange={setSearch} placeholder="inv.search" scan help="invoices.search" />
      <Columns split="narrow-wide">
        <Column isSticky>
          {search.trim() ? (
            <Text text="inv.allDates" tone="muted" bold />
          ) : (
            <PeriodPicker size="sm" value={period} onChange={setPeriod} />
          )}
          <div className="space-y-2.5 @columns:space-y-4">
            <div role="group" aria-label={pick('inv.type')}>
              <Tabs
                help="invoices.kind"
                options={toTabOptions(
                  invoiceGroups.filter((group) => maySeePurchases || group !== 'purchase'),
                  (group) => buildTextKey('inv.kinds.', group),
                )}
                value={kind}
                onChange={setKind}
              />
            </div>
            <div role="group" aria-label={pick('inv.stateLabel')}>
              <Tabs
                help="invoices.state"
                options={toTabOptions(Object.keys(invoiceStateTones), (state) =>
                  buildTextKey('inv.state.', state),
                )}
                value={state}
                onChange={setState}
              />
            </div>
            {data && data.to_get + data.to_give > 0 && (
              <Figures columns={2}>
                <Figure
                  label="inv.toGet"
                  help="invoices.toGet"
                  tone="receivable"
                  value={formatMoney(data.to_get)}
                />
                {maySeePurchases && (
                  <Figure
                    label="inv.toGive"
                    help="invoices.toGive"
                    tone="payable"
                    value={formatMoney(data.to_give)}
                  />
                )}
              </Figures>
            )}
          </div>
        </Column>
        <Column>
          {rows && (
            <p className={`font-semibold text-muted ${cls('sm')}`}>
              <span className="number">{rows.length === maxRows ? `${maxRows}+` : rows.length}</span>{' '}
              {pick('inv.count', rows.length)}
            </p>
          )}
          <VirtualRows rows={rows} error={error} retry={refetch} empty="inv.none" keyOf={({ id }) => id}>
            {(row) => <BillRow row={row} />}
          </VirtualRows>
        </Column>
      </Columns>
    </div>
  )
}

const BillRow = memo(({ row }: { row: InvoiceRow }) => {
  const { pick, dir } = useUiLanguage()
  const navigate = useNavigate()
  const { kind, state, due } = row
  const { text, icon: Icon, tone, pagePath } = invoiceKinds[kind]
  return (
    <ListRow
      wrap
      icon={<Icon size={20} />}
      iconTone={tints[tone]}
      voided={state === 'void'}
      title={row.party_name ?? pick(kind === 'repair' ? 'inv.noName' : 'sale.cashCustomer')}
      sub={
        <span dir={dir} className="line-clamp-2">
          <DotSeparated>
            <span>
              {pick(text)} <span className="number whitespace-nowrap">{row.no}</span>
            </span>
            <span className="number whitespace-nowrap">{formatDate(row.date)}</span>
            {row.items}
          </DotSeparated>{' '}
          {row.ref_no && (
            <span className="whitespace-nowrap">
              ({pick('inv.ofBill')} <span className="number">{row.ref_no}</span>)
            </span>
          )}
        </span>
      }
      right={
        <span className="flex flex-col items-end gap-0.5">
          <MoneyAmount value={row.total} tone="ink" />
          {due > 0 ? (
            <>
              <Badge tone="warn" text={kind === 'purchase' ? 'inv.state.toPay' : 'inv.state.due'} />
              <MoneyAmount value={kind === 'purchase' ? -due : due} size="sm" />
            </>
          ) : (
            <Badge tone={invoiceStateTones[state]} text={buildTextKey('inv.state.', state)} />
          )}
        </span>
      }
      onClick={() => navigate(pagePath(row))}
    />
  )
})
