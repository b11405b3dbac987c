/*
 * Shows one accessory item with its counts, details, variants and history, and opens the sheets
 * that change it. AccessoryDetailPage loads the item by the id in the address and hands it to
 * ItemPage, which works out what the user may do and which sheet is open. The cards and panels get
 * the loaded item or its id, and the sheets report back through one shared close function.
 * Deleting is the one action here that leaves the page for the list.
 */
import { ArrowLeftRight, Barcode, Pencil, SlidersHorizontal, Trash2, Watch } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useNavigate, useParams, useSearchParams } from 'react-router'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import { canBecomeUnit } from '../../../contract/accessories/values.ts'
import { useIsMounted } from '../../foundation/connection/entries.ts'
import { useIsOwnerOrManager, useSession } from '../../foundation/connection/session.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import {
  BottomSheet,
  Button,
  Column,
  Columns,
  LoadStatePage,
  PageHeader,
  SquareButton,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { nameOf, type TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useVisibilityFilter } from '../../foundation/visibility.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { ItemReservationsPanel } from '../../stock/reservations/ReservationPanels.tsx'
import { StickerDialog } from '../../stock/stickers/StickerDialog.tsx'
import { ItemForm } from '../form/ItemForm.tsx'
import { availableQty, itemTitle, useDeleteItem, useItemQuery } from '../record.ts'
import { AdjustCountSheet, ConvertToUnitSheet } from './CountSheets.tsx'
import { CountCard, DetailsCard } from './ItemCards.tsx'
import { ItemBatches, ItemTimeline } from './ItemHistory.tsx'
import { ItemVariantsPanel } from './ItemVariantsPanel.tsx'

export function AccessoryDetailPage() {
  const { data: item, error, refetch } = useItemQuery(useParams().id)
  // Covers both waiting and failure: without an item, the error and the retry function go to the
  // state page. Below this line the item is present, so ItemPage needs no null checks.
  if (!item) return <LoadStatePage title="acc.title" error={error} retry={refetch} />
  // The key makes React build a new ItemPage when the id changes, for example after a click on
  // another variant. Without it, a sheet that was open for the previous item would stay open for
  // the next one.
  return <ItemPage key={item.id} item={item} />
}

function ItemPage({ item }: { item: AccessoryItem }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const [params] = useSearchParams()
  // Owners and managers may edit, delete, adjust, see the batches and see the costs. Printing
  // stickers and reading the timeline don't depend on this flag.
  const mayChangeItem = useIsOwnerOrManager()
  const mayAddVariants = useSession(({ me }) => me?.user.role !== 'technician')
  const hasBranches = useVisibilityFilter()({ needs: 'branches' })
  // One value for all the sheets means that at most one is open. `?edit=1` opens the edit form
  // straight away, but only for a user who may edit, and it is read only when the page mounts, so
  // closing the sheet isn't undone by the parameter that is still in the address. The adjust and
  // convert sheets are mounted only while open, so what was typed in them is gone after closing.
  const [sheet, setSheet] = useState<'edit' | 'delete' | 'adjust' | 'sticker' | 'convertToUnit' | undefined>(
    mayChangeItem && params.get('edit') === '1' ? 'edit' : undefined,
  )
  const closeSheet = () => setSheet(undefined)
  const deleteItem = useDeleteItem()
  const isMounted = useIsMounted()
  // Sending to a branch and converting to a unit both take pieces out of the count, so both
  // buttons need at least one piece. At a count of 0 they disappear, while the adjust button
  // stays, because it can also add pieces.
  const mayRemovePieces = mayChangeItem && item.qty > 0
  return (
    <>
      <PageHeader
        title={nameOf(item)}
        help="items.detail"
        right={
          mayChangeItem && (
            <>
              <SquareButton
                icon={<Trash2 size={20} />}
                text="crud.delete"
                tone="text-muted hover:text-payable"
                onClick={() => setSheet('delete')}
              />
              <SquareButton icon={<Pencil size={20} />} text="common.edit" onClick={() => setSheet('edit')} />
            </>
          )
        }
      />
      <Columns>
        <Column>
          <CountCard item={item} />
          <div className="grid auto-cols-fr grid-flow-col gap-2">
            {mayChangeItem && (
              <ActionButton
                icon={<SlidersHorizontal size={20} />}
                text="acc.adjust"
                help="items.adjust"
                onClick={() => setSheet('adjust')}
              />
            )}
            <ActionButton
              icon={<Barcode size={20} />}
              text="label.button"
              help="items.labels"
              onClick={() => setSheet('sticker')}
            />
          </div>
          <ItemReservationsPanel itemId={item.id} qty={availableQty(item)} />
          {mayRemovePieces && hasBranches && (
            <ActionButton
              icon={<ArrowLeftRight size={20} />}
              text="transfer.sendBranch"
              help="transfer.page"
              onClick={() => navigate(`/transfers/new?item=${item.id}`)}
            />
          )}
          {mayRemovePieces && canBecomeUnit(item.category) && (
            <ActionButton
              icon={<Watch size={20} />}
              text="devx.makeUnit"
              help="items.makeUnit"
              onClick={() => setSheet('convertToUnit')}
            />
          )}
          <DetailsCard item={item} showsCosts={mayChangeItem} />
          <ItemVariantsPanel item={item} canAdd={mayAddVariants} />
        </Column>
        <Column>
          {mayChangeItem && <ItemBatches itemId={item.id} />}
          <ItemTimeline itemId={item.id} />
        </Column>
      </Columns>

      <StickerDialog kind="items" ids={[item.id]} open={sheet === 'sticker'} onClose={closeSheet} />
      {sheet === 'adjust' && <AdjustCountSheet item={item} onClose={closeSheet} />}
      {sheet === 'convertToUnit' && canBecomeUnit(item.category) && (
        <ConvertToUnitSheet item={item} category={item.category} onClose={closeSheet} />
      )}
      <BottomSheet open={sheet === 'edit'} onClose={closeSheet} title="crud.editItem">
        <ItemForm item={item} onDone={closeSheet} />
      </BottomSheet>
      <ConfirmDelete
        open={sheet === 'delete'}
        onClose={closeSheet}
        name={itemTitle(item, pick)}
        warn="accessory"
        onConfirm={async () => {
          // Wait for the deletion before leaving. If it fails, the rejection passes to
          // ConfirmDelete and the page stays where it is.
          await deleteItem(item.id)
          // The user may have left during the request, and then a late navigation would pull them
          // away from their new page. `replace` removes the page of the deleted item from the
          // history, so the back button doesn't lead to it.
          if (isMounted.current) navigate('/accessories', { replace: true })
        }}
      />
    </>
  )
}

/**
 * `help` goes to the wrapper and the remaining props go to the button. They are spread last, so a
 * prop added to this type can override the defaults set before it.
 */
const ActionButton = ({
  help,
  ...buttonProps
}: {
  icon: ReactNode
  text: TextValue
  help: HelpTerm
  onClick: () => void
}) => (
  <WithHelp help={help}>
    <Button type="button" full variant="secondary" size="md" className="ps-2! pe-9!" {...buttonProps} />
  </WithHelp>
)
