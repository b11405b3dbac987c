import { ArrowDownLeft, ArrowUpRight, Send } from 'lucide-react'
import { useNavigate, useParams } from 'react-router'
import type { BranchTransfer } from '../../../contract/stock/transfers.ts'
import { usePaginatedList } from '../../foundation/connection/paginatedLists.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { RowActions } from '../../foundation/corrections/index.ts'
import { formatDate, formatMoney } from '../../foundation/format/index.ts'
import {
  DotSeparated,
  Figure,
  ListRow,
  LoadState,
  MoneyAmount,
  PageHeader,
  SquareButton,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Lists goods sent to other branches and received from them. */
export function TransfersPage() {
  const navigate = useNavigate()
  const transfers = usePaginatedList('/api/v1/transfers')
  return (
    <div className="space-y-4">
      <PageHeader
        title="transfer.title"
        help="transfer.page"
        right={
          <SquareButton
            icon={<Send />}
            text="transfer.new"
            tone="bg-emerald text-white"
            onClick={() => navigate('/transfers/new')}
          />
        }
      />
      <VirtualRows {...transfers} empty="transfer.none" keyOf={({ id }) => id}>
        {(transfer) => <TransferRow transfer={transfer} />}
      </VirtualRows>
    </div>
  )
}

function useDescribeDirection() {
  const { pick } = useUiLanguage()
  return ({ direction, other_shop }: BranchTransfer) =>
    fillIn(pick(direction === 'out' ? 'transfer.sentTo' : 'transfer.cameFrom'), { shop: other_shop || '—' })
}

function TransferRow({ transfer }: { transfer: BranchTransfer }) {
  const describeDirection = useDescribeDirection()
  const { pick, dir } = useUiLanguage()
  const navigate = useNavigate()
  const mayUndo = useMayUndoTransfer(transfer)
  const isSent = transfer.direction === 'out'
  const Arrow = isSent ? ArrowUpRight : ArrowDownLeft
  return (
    <ListRow
      wrap
      subUsesFullWidth
      title={
        <span dir={dir}>
          <Arrow size={18} className={`me-1 inline ${isSent ? 'text-stock' : 'text-emerald-deep'}`} />
          {describeDirection(transfer)}
        </span>
      }
      sub={
        <DotSeparated>
          <span className="number whitespace-nowrap">{transfer.no}</span>
          <span className="number whitespace-nowrap">{formatDate(transfer.at)}</span>
          <span className="whitespace-nowrap">
            {fillIn(pick('transfer.lines'), { n: transfer.lines.length })}
          </span>
        </DotSeparated>
      }
      right={transfer.total_cost !== undefined && <MoneyAmount value={transfer.total_cost} tone="ink" />}
      onClick={() => navigate(`/transfers/${transfer.id}`)}
      actions={mayUndo && <UndoTransferAction transfer={transfer} />}
    />
  )
}

/** Only an owner or manager of the sending shop can undo a transfer, and only once. */
const useMayUndoTransfer = (transfer: BranchTransfer | undefined) =>
  useIsOwnerOrManager() && transfer?.direction === 'out' && !transfer.undone_by

function UndoTransferAction({ transfer }: { transfer: BranchTransfer }) {
  const undoMutation = useShopMutation('POST', () => `/api/v1/transfers/${transfer.id}/undo`)
  return (
    <RowActions
      canDelete
      reason
      title="del.undoBranch"
      warn="branchTransfer"
      name={`${transfer.no} · ${transfer.other_shop}`}
      onDelete={(reason) => undoMutation.mutateAsync({ reason })}
    />
  )
}

export function TransferDetailPage() {
  const { pick } = useUiLanguage()
  const { id = '' } = useParams()
  const navigate = useNavigate()
  const describeDirection = useDescribeDirection()
  const { data: transfer, error, refetch } = useShopQuery(`/api/v1/transfers/${id}`)
  const mayUndo = useMayUndoTransfer(transfer)
  return (
    <div className="space-y-4">
      <PageHeader
        title={transfer ? { en: transfer.no } : 'transfer.title'}
        help="transfer.page"
        right={transfer && mayUndo && <UndoTransferAction transfer={transfer} />}
      />
      {!transfer && <LoadState error={error} retry={refetch} />}
      {transfer && (
        <>
          <Figure
            isMain
            tone={transfer.direction === 'out' ? 'stock' : 'ok'}
            label={{ en: describeDirection(transfer) }}
            value={
              transfer.total_cost === undefined
                ? fillIn(pick('transfer.lines'), { n: transfer.lines.length })
                : formatMoney(transfer.total_cost)
            }
            note={<span className="number">{formatDate(transfer.at)}</span>}
          />
          {transfer.note && (
            <p className="card px-4 py-3 break-words">
              <bdi>{transfer.note}</bdi>
            </p>
          )}
          <VirtualRows rows={transfer.lines} keyOf={(_, index) => index}>
            {({ kind, label, qty, cost, device_id, item_id }) => (
              <ListRow
                wrap
                title={label}
                sub={kind === 'item' && fillIn(pick('transfer.pieces'), { n: qty })}
                right={cost !== undefined && <MoneyAmount value={cost} tone="ink" />}
                onClick={() =>
                  navigate(kind === 'device' ? `/stock/${device_id}` : `/accessories/${item_id}`)
                }
              />
            )}
          </VirtualRows>
        </>
      )}
    </div>
  )
}
