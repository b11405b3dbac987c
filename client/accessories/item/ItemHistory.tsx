/*
 * Shows where the stock of an item came from and what has happened to it since. ItemBatches lists
 * the batches with what is left of each. ItemTimeline mixes price changes and stock movements in
 * one list and picks a row component by the kind of entry. It also works out from the whole list
 * which manual adjustments can still be undone, and passes an undo function only to those rows.
 * Both lists load their own data by item id.
 */
import { ArrowDownToLine, ArrowUpFromLine, SlidersHorizontal, Tag } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { ItemBatch, ItemTimelineEntry } from '../../../contract/accessories/changes.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { RowActions } from '../../foundation/corrections/index.ts'
import { formatDate, formatDateTime, formatMoney, formatNumber } from '../../foundation/format/index.ts'
import {
  CardList,
  DotSeparated,
  EmptyNote,
  ListRow,
  LoadState,
  Section,
  tints,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { FigureAndAmount } from '../ItemLines.tsx'
import { unitLabel } from '../record.ts'

/**
 * Used only for a batch that has neither a party name nor a reference. A source that isn't listed
 * here gets the adjustment label.
 */
const batchSourceLabels: Record<string, TextKey> = {
  opening: 'acc.openingQty',
  purchase: 'acc.cost',
}

export function ItemBatches({ itemId }: { itemId: string }) {
  // Three states that exclude each other: no data yet or an error, an empty list, and a list with
  // rows.
  const { data, error, refetch } = useShopQuery(`/api/v1/accessories/${itemId}/batches`)
  return (
    <Section title="acc.batches" help="items.batches">
      {!data && <LoadState error={error} retry={refetch} />}
      {data?.length === 0 && <EmptyNote text="acc.none" />}
      {data && data.length > 0 && (
        <CardList>
          {data.map((batch) => (
            <BatchRow key={batch.id} batch={batch} />
          ))}
        </CardList>
      )}
    </Section>
  )
}

function BatchRow({ batch }: { batch: ItemBatch }) {
  const { pick, cls } = useUiLanguage()
  // The title takes the party name, then the reference, then the label of the source. The
  // reference moves to the second line only when the party name has taken the title, so it never
  // appears twice. The pack is shown only if the batch came in something other than single pieces.
  const { party_name, batch_ref, pack_unit, pack_qty } = batch
  return (
    <ListRow
      wrap
      title={party_name ?? batch_ref ?? pick(batchSourceLabels[batch.source] ?? 'acc.adjust')}
      sub={
        <DotSeparated>
          <span className="number whitespace-nowrap">{formatDate(batch.date)}</span>
          {pack_unit && pack_unit !== 'piece' && `${pack_qty} ${pick(unitLabel(pack_unit))}`}
          {party_name && batch_ref}
        </DotSeparated>
      }
      right={
        <FigureAndAmount
          figure={
            <>
              <span
                dir="ltr"
                className="number"
              >{`${formatNumber(batch.qty_left)} / ${formatNumber(batch.qty_in)}`}</span>{' '}
              <span className={`font-normal text-muted ${cls('sm')}`}>{pick('acc.left')}</span>
            </>
          }
          amount={batch.unit_cost}
        />
      }
    />
  )
}

/**
 * Picks one member of the union by its `kind`, so that each row component can read the fields of
 * its own kind without checks.
 */
type EntryOfKind<Kind> = Extract<ItemTimelineEntry, { kind: Kind }>

export function ItemTimeline({ itemId }: { itemId: string }) {
  const mayUndo = useIsOwnerOrManager()
  const { data, error, refetch } = useShopQuery(`/api/v1/accessories/${itemId}/timeline`)
  // The id goes into the path and only the reason into the body. Without the `body` option the two
  // wouldn't be separated.
  const { mutateAsync: undo } = useShopMutation(
    'POST',
    ({ id }: { id: string; reason: string }) => `/api/v1/accessories/${itemId}/movements/${id}/undo`,
    { body: ({ reason }) => ({ reason }) },
  )
  // An 'adjust_undo' movement carries in document_id the id of the movement that it reversed.
  // Other entries add false or another non-matching value, which no movement id equals. Until the
  // data arrives the set is empty.
  const undoneIds = new Set(
    data?.map((entry) => entry.kind === 'move' && entry.document_type === 'adjust_undo' && entry.document_id),
  )
  // Returns undefined unless the movement is a manual adjustment that hasn't been undone yet and
  // isn't itself an undo. For example, if 'm1' is an adjustment and a later 'adjust_undo' entry
  // points to 'm1', neither row gets the action. Without the set, the same adjustment could be
  // offered for undoing twice.
  const createUndoHandler = ({ id, reason, document_type }: EntryOfKind<'move'>) =>
    mayUndo && id && reason === 'adjust' && document_type !== 'adjust_undo' && !undoneIds.has(id)
      ? (undoReason: string) => undo({ id, reason: undoReason })
      : undefined
  return (
    <Section title="acc.timeline" help="items.timeline">
      {/* Number the rows from the end of the list, so that a new entry at the top doesn't change the keys of the others. */}
      <VirtualRows
        rows={data}
        error={error}
        retry={refetch}
        empty="acc.none"
        keyOf={(_, index) => data!.length - index}
      >
        {(entry) =>
          entry.kind === 'price' ? (
            <PriceRow change={entry} />
          ) : (
            <MoveRow move={entry} onUndo={createUndoHandler(entry)} />
          )
        }
      </VirtualRows>
    </Section>
  )
}

/**
 * Labels by the name of the changed field. A field that isn't listed falls back to the label of
 * the normal price.
 */
const priceLabels: Record<string, TextKey> = {
  avg_cost: 'acc.avgCost',
  wholesale_price: 'acc.wholesale',
  min_price: 'acc.minPrice',
  promo_price: 'acc.promo',
}

function PriceRow({ change }: { change: EntryOfKind<'price'> }) {
  // Either side of the change can be null, which is drawn as a dash: a first price of 12 reads '—
  // → 12'. The row is forced left to right so that the arrow keeps pointing from old to new.
  const { pick } = useUiLanguage()
  return (
    <ListRow
      wrap
      subUsesFullWidth
      icon={<Tag size={18} />}
      iconTone={tints.gold}
      title={`${pick('acc.priceChange')} · ${pick(priceLabels[change.field] ?? 'acc.price')}`}
      sub={<span className="number whitespace-nowrap">{formatDateTime(change.at)}</span>}
      right={
        <span dir="ltr" className="number text-sm font-semibold">
          {[change.old, change.new].map((price) => (price === null ? '—' : formatNumber(price))).join(' → ')}
        </span>
      }
    />
  )
}

/**
 * Labels by type of document. The reason alone can mislead: `void` is labelled "Sale cancelled", even if the document is a
 * purchase.
 */
const moveLabels: Record<string, TextKey> = {
  opening_stock: 'gl.type.opening_stock',
  purchase_void: 'gl.type.purchase_void',
  sale_return_void: 'gl.type.sale_return_void',
  purchase_return_void: 'gl.type.purchase_return_void',
}

/**
 * The cases go from specific to general. A voided repair is tested first and reads as reopened.
 * Next comes the label by document type, and last the label by reason, which is also used when
 * there is no document type. A new reason therefore needs its own 'acc.move.' text. `as const`
 * keeps the key a template type instead of a plain string.
 */
const moveLabel = ({ reason, document_type }: EntryOfKind<'move'>) =>
  reason === 'void' && document_type === 'repair'
    ? 'acc.move.reopened'
    : (moveLabels[document_type ?? ''] ?? (`acc.move.${reason}` as const))

/**
 * Only these document types have a page to open from the timeline. A movement of another type
 * gives a row that can't be clicked.
 */
const documentPages: Record<string, string> = {
  purchase: '/purchases',
  invoice: '/sales',
}

/**
 * An amount of 0 is shown and only null hides it, whereas the amount still due is shown only above
 * 0. The undo dialog repeats the quantity and the time, so that the user can tell similar
 * adjustments apart.
 */
function MoveRow({
  move,
  onUndo,
}: {
  move: EntryOfKind<'move'>
  /**
   * The row shows its undo action only if this is set. The promise lets the caller follow the
   * request.
   */
  onUndo: ((reason: string) => Promise<unknown>) | undefined
}) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const { reason, doc_no, amount, remaining, unit_cost } = move
  const isIncoming = move.qty_delta > 0
  // An adjustment has the same icon in both directions; its tint and sign still show whether
  // pieces came in or went out.
  const Icon = reason === 'adjust' ? SlidersHorizontal : isIncoming ? ArrowDownToLine : ArrowUpFromLine
  // Only the plus sign is added here, because a negative number brings its own minus: 5 becomes
  // '+5'.
  const qtyChange = `${isIncoming ? '+' : ''}${formatNumber(move.qty_delta)}`
  // Opening stock has no number. The title of the row already says what it is.
  const documentNumber = doc_no === 'Opening stock' ? null : doc_no
  // Falsy when the movement has no document or its type has no page, and then no click handler is
  // attached. A 'purchase' with document id '7' opens '/purchases/7'.
  const documentPage = move.document_id && documentPages[move.document_type ?? '']
  return (
    <ListRow
      wrap
      subUsesFullWidth
      icon={<Icon size={18} />}
      iconTone={isIncoming ? tints.ok : tints.payable}
      title={
        <DotSeparated>
          {pick(moveLabel(move))}
          {move.party_name}
          {documentNumber && <span className="number whitespace-nowrap">{documentNumber}</span>}
        </DotSeparated>
      }
      sub={
        <DotSeparated>
          <span className="number whitespace-nowrap">{formatDateTime(move.at)}</span>
          {amount !== null && <span className="number whitespace-nowrap">{formatMoney(amount)}</span>}
          {remaining !== null && remaining > 0 && (
            <>
              {pick('common.due')} <span className="number whitespace-nowrap">{formatMoney(remaining)}</span>
            </>
          )}
        </DotSeparated>
      }
      right={
        <span className="flex flex-col items-end">
          <b dir="ltr" className={`number ${isIncoming ? 'text-emerald-deep' : 'text-payable'}`}>
            {qtyChange}
          </b>
          <span dir="ltr" className="number text-xs text-muted">
            {`= ${formatNumber(move.qty_after)}`}
            {unit_cost !== null && ` · ${formatMoney(unit_cost)}`}
          </span>
        </span>
      }
      {...(documentPage && { onClick: () => navigate(`${documentPage}/${move.document_id}`) })}
      actions={
        onUndo && (
          <RowActions
            title="del.undoAdjust"
            name={<span className="number">{`${qtyChange} · ${formatDateTime(move.at)}`}</span>}
            warn="stockAdjust"
            reason
            canDelete
            onDelete={onUndo}
          />
        )
      }
    />
  )
}
