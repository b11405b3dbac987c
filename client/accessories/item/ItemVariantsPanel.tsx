/*
 * Lists the variants of an item and lets permitted users add more. The panel loads the list, links
 * each other variant to its own page and opens the sheet for adding. The sheet keeps the chosen
 * attribute and variants in its state, lets VariantsEditor change them, and posts them together in
 * one request. The labels that already exist are passed down to the editor.
 */
import { Check, Plus } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import type { VariantAttribute } from '../../../contract/accessories/values.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  CardList,
  ChipButton,
  Form,
  ListRow,
  LoadState,
  SaveButton,
  Section,
  Text,
} from '../../foundation/kit/index.ts'
import { nameOf } from '../../foundation/text/translator.ts'
import { type ChosenVariant, toVariantsRequest, VariantsEditor } from '../form/VariantsEditor.tsx'
import { FigureAndAmount } from '../ItemLines.tsx'

/** Lists the colours or sizes of an item. A tick marks the one whose page is open. */
export function ItemVariantsPanel({ item, canAdd }: { item: AccessoryItem; canAdd: boolean }) {
  const navigate = useNavigate()
  const [isAdding, setAdding] = useState(false)
  // The request uses the id of the open item, so each variant's page loads the list again under
  // its own address.
  const { data: variants, error, refetch } = useShopQuery(`/api/v1/accessories/${item.id}/variants`)
  // The list can contain the open item itself, which is why one entry still counts as having no
  // others. While the list is loading or after an error this is false, and the explicit undefined
  // check lets TypeScript accept `variants.map` below.
  const hasOtherVariants = variants !== undefined && variants.length > 1
  // A user who can't add sees nothing until more than one variant has loaded, so loading states
  // and errors are hidden from them too. A user who can add always gets the section, with a note
  // if there are no others. The return must stay below the hooks, because React needs them to run
  // in the same order on each render.
  if (!hasOtherVariants && !canAdd) return null
  return (
    <Section title="var.kinds" help="items.variants">
      {!variants && <LoadState error={error} retry={refetch} />}
      {variants && !hasOtherVariants && <Text text="var.none" size="sm" tone="muted" />}
      {hasOtherVariants && (
        <CardList>
          {variants.map(({ id, variant, sku, qty, price }) => (
            <ListRow
              key={id}
              title={variant ?? '—'}
              sub={<span className="number">{sku}</span>}
              right={
                <>
                  <FigureAndAmount figure={formatNumber(qty)} isAlarming={qty <= 0} amount={price} />
                  {id === item.id && <Check size={18} className="ms-1 text-emerald-deep" />}
                </>
              }
              {...(id !== item.id && { onClick: () => navigate(`/accessories/${id}`) })}
            />
          ))}
        </CardList>
      )}
      {canAdd && <ChipButton icon={<Plus size={18} />} text="var.addKind" onClick={() => setAdding(true)} />}
      {isAdding && (
        <AddVariantsSheet
          item={item}
          existingLabels={variants?.flatMap(({ variant }) => variant ?? []) ?? []}
          onClose={() => setAdding(false)}
        />
      )}
    </Section>
  )
}

/**
 * Variants without a label are dropped before they get here: 'Red' and null give ['Red']. Until
 * the list has loaded, existingLabels is empty.
 */
interface AddProps {
  item: AccessoryItem
  /** The colours or sizes that already exist. */
  existingLabels: string[]
  onClose: () => void
}

/**
 * Mounted only while it is open, so each opening starts with no chosen variants. The sheet closes
 * from onSuccess, so a failed request leaves the choices in place for another attempt.
 */
function AddVariantsSheet({ item, existingLabels, onClose }: AddProps) {
  // One attribute applies to the whole request: it is sent once as variant_by, next to all the
  // chosen variants.
  const [attribute, setAttribute] = useState<VariantAttribute>('color')
  // Kept here and not in the editor, because the submit handler and the save button need it too.
  // Saving is disabled while the list is empty.
  const [chosenVariants, setChosenVariants] = useState<ChosenVariant[]>([])
  const addVariants = useShopMutation('POST', () => `/api/v1/accessories/${item.id}/variants`)
  return (
    <BottomSheet open onClose={onClose} title="var.addKind">
      <Form
        focus={false}
        onSubmit={() =>
          addVariants.mutate(
            { variant_by: attribute, variants: toVariantsRequest(chosenVariants) },
            { onSuccess: onClose },
          )
        }
      >
        <Text text={nameOf(item)} size="lg" bold />
        <VariantsEditor
          attribute={attribute}
          onAttribute={setAttribute}
          value={chosenVariants}
          onChange={setChosenVariants}
          existingLabels={existingLabels}
        />
        <SaveButton mutation={addVariants} disabled={!chosenVariants.length} />
      </Form>
    </BottomSheet>
  )
}
