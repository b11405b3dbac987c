import { Plus } from 'lucide-react'
import { memo } from 'react'
import { useNavigate } from 'react-router'
import { subtractRupees } from '../../../contract/money.ts'
import type { SaleRow } from '../../../contract/trade/sales.ts'
import { usePaginatedList } from '../../foundation/connection/paginatedLists.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { BillActions } from '../../foundation/corrections/index.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import { useHistoryState } from '../../foundation/historyState.ts'
import {
  DotSeparated,
  ListRow,
  MoneyAmount,
  PageHeader,
  SquareButton,
  Tabs,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { SaleStatusBadge } from './SaleStatusBadge.tsx'

const statusFilters = ['all', 'open', 'partially_paid', 'paid'] as const

/** The shop's sales, newest first, with what is still due on each. */
export function SalesPage() {
  const navigate = useNavigate()
  const [statusFilter, setStatusFilter] = useHistoryState<(typeof statusFilters)[number]>('state', 'all')
  const sales = usePaginatedList(
    statusFilter === 'all' ? '/api/v1/sales' : `/api/v1/sales?status=${statusFilter}`,
  )
  return (
    <div className="space-y-3">
      <PageHeader
        title="more.sales"
        help="sale.list"
        back={false}
        right={
          <>
            <ExportButtons path="/api/v1/exports/sales" name="sales" />
            <SquareButton
              icon={<Plus size={20} />}
              text="sale.title"
              tone="bg-emerald text-white"
              onClick={() => navigate('/sale/new')}
            />
          </>
        }
      />
      <Tabs
        help="sale.statusFilter"
        options={statusFilters.map((value) => ({
          value,
          text: value === 'all' ? 'common.all' : buildTextKey('sale.status.', value),
        }))}
        value={statusFilter}
        onChange={setStatusFilter}
      />
      <VirtualRows {...sales} empty="common.nothingFound" keyOf={({ id }) => id}>
        {(sale) => <SaleListRow sale={sale} />}
      </VirtualRows>
    </div>
  )
}

const SaleListRow = memo(({ sale }: { sale: SaleRow }) => {
  const { pick, dir } = useUiLanguage()
  const navigate = useNavigate()
  const mayDelete = useIsOwnerOrManager()
  const { id, no, status, balance_due, held = 0 } = sale
  const leftToGet = subtractRupees(balance_due, held)
  return (
    <ListRow
      wrap
      subUsesFullWidth
      voided={status === 'void'}
      title={sale.party_name ?? pick('sale.cashCustomer')}
      sub={
        <span dir={dir} className="flex flex-wrap items-center gap-x-1.5">
          <span>
            <DotSeparated>
              {sale.party_phone_or_city && <bdi>{sale.party_phone_or_city}</bdi>}
              <span className="number whitespace-nowrap">{no}</span>
              <span className="number whitespace-nowrap">{formatDate(sale.date)}</span>
            </DotSeparated>
          </span>
          <SaleStatusBadge status={status} />
        </span>
      }
      right={
        <span className="flex flex-col items-end gap-0.5">
          <MoneyAmount value={sale.total} tone="ink" />
          {leftToGet > 0 && <MoneyAmount value={leftToGet} size="sm" />}
        </span>
      }
      onClick={() => navigate(`/sales/${id}`)}
      actions={status !== 'void' && <BillActions kind="sale" id={id} no={no} canDelete={mayDelete} />}
    />
  )
})
