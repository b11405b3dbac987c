/*
 * Loads the pending boxes and chargers, and shows one row for each with its due date and a button
 * that marks it delivered. Every row owns its mutation, so a request in progress disables that
 * row's button alone, and an error appears under the row it belongs to.
 */
import type { PendingBoxItem } from '../../contract/stock/from-items.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { formatDate } from '../foundation/format/index.ts'
import { Badge, ChipButton, DotSeparated, ErrorNote, ListRow, VirtualRows } from '../foundation/kit/index.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'

/**
 * Lists the boxes and chargers that sellers still owe the shop for their phones, and those that the shop has promised to buyers.
 */
export function PendingBoxItems() {
  const { data, error, refetch } = useShopQuery('/api/v1/accessories/pending')
  // One item can be pending from both sides at once, so `item_id` alone would give two rows the
  // same key.
  return (
    <VirtualRows
      rows={data}
      error={error}
      retry={refetch}
      empty="acc.none"
      keyOf={(row) => row.item_id + row.pending_from}
    >
      {(boxItem) => <PendingRow boxItem={boxItem} />}
    </VirtualRows>
  )
}

function PendingRow({ boxItem }: { boxItem: PendingBoxItem }) {
  const { pick } = useUiLanguage()
  const { item_id, pending_from, party_name, party_phone } = boxItem
  // The path names only the item. `pending_from` in the body tells the server which side's debt is
  // settled.
  const markDelivered = useShopMutation('POST', () => `/api/v1/accessories/pending/${item_id}/deliver`)
  // The date promised to the customer wins over the expected date. With neither, no date is shown.
  const dueDate = boxItem.promised_to_customer_at ?? boxItem.expected_at
  return (
    <>
      <ListRow
        wrap
        title={
          <DotSeparated>
            {pick(`stock.acc.${boxItem.kind}`)}
            {boxItem.device_label}
          </DotSeparated>
        }
        sub={
          <>
            {pending_from === 'vendor' ? (
              <Badge text="acc.fromVendor" tone="warn" />
            ) : (
              <Badge text="acc.toCustomer" tone="bad" />
            )}{' '}
            <DotSeparated>
              {party_name}
              {party_name && party_phone && <span className="number">{party_phone}</span>}
              {dueDate && <span className="number">{formatDate(dueDate)}</span>}
            </DotSeparated>{' '}
            {boxItem.overdue && <Badge text="repair.overdue" tone="bad" />}
          </>
        }
        actions={
          <ChipButton
            text="acc.markDelivered"
            disabled={markDelivered.isPending}
            onClick={() => markDelivered.mutate({ pending_from })}
          />
        }
      />
      <ErrorNote error={markDelivered.error} />
    </>
  )
}
