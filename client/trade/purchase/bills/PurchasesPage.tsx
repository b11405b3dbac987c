import { memo } from 'react'
import { useNavigate } from 'react-router'
import { subtractRupees } from '../../../../contract/money.ts'
import type { PurchaseRow } from '../../../../contract/trade/purchases.ts'
import { usePaginatedList } from '../../../foundation/connection/paginatedLists.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { BillActions } from '../../../foundation/corrections/index.ts'
import { ExportButtons } from '../../../foundation/documents/index.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import { Badge, ListRow, MoneyAmount, PageHeader, VirtualRows } from '../../../foundation/kit/index.ts'
import { buildTextKey } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'

/** All purchases of the shop, including deleted ones. */
export function PurchasesPage() {
  const purchases = usePaginatedList('/api/v1/purchases')
  return (
    <>
      <PageHeader
        title="more.purchases"
        help="more.tile.purchases"
        right={<ExportButtons path="/api/v1/exports/purchases" name="purchases" />}
      />
      <VirtualRows {...purchases} empty="common.nothingFound" keyOf={({ id }) => id}>
        {(purchase) => <PurchaseListRow purchase={purchase} />}
      </VirtualRows>
    </>
  )
}

const kindNames: Record<string, string> = { walk_in: 'walkIn', trade_in: 'tradeIn' }

const PurchaseListRow = memo(({ purchase }: { purchase: PurchaseRow }) => {
  const { dir } = useUiLanguage()
  const navigate = useNavigate()
  const mayCorrect = useIsOwnerOrManager()
  const { id, no, kind, balance_due = 0, held = 0 } = purchase
  const leftToPay = subtractRupees(balance_due, held)
  const isDeleted = purchase.status === 'voided'
  return (
    <ListRow
      wrap
      subUsesFullWidth
      voided={isDeleted}
      title={purchase.party_name}
      sub={
        <span dir={dir} className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <span className="number whitespace-nowrap">{no}</span>
          <span className="number whitespace-nowrap">{formatDate(purchase.date)}</span>
          <Badge
            text={buildTextKey('purchase.', kindNames[kind] ?? kind)}
            tone={kind === 'supplier' ? 'ok' : 'gold'}
          />
          {isDeleted && <Badge text="sale.status.void" />}
        </span>
      }
      right={
        <span className="flex flex-col items-end">
          {purchase.total !== undefined && <MoneyAmount value={purchase.total} tone="ink" />}
          {leftToPay > 0 && <MoneyAmount value={-leftToPay} size="sm" />}
        </span>
      }
      onClick={() => navigate(`/purchases/${id}`)}
      actions={!isDeleted && <BillActions kind="purchase" id={id} no={no} canDelete={mayCorrect} />}
    />
  )
})
