import { Plus, Send, X } from 'lucide-react'
import { useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { ItemRow } from '../../../contract/accessories/items.ts'
import { sumOf } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Branch } from '../../../contract/stock/transfers.ts'
import { ItemPicker } from '../../accessories/ItemPicker.tsx'
import { availableQty, useItemQuery } from '../../accessories/record.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useDeviceQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager, useTradeLines } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatWhole, withCurrency } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  CardList,
  ChipButton,
  ChoiceCards,
  Column,
  Columns,
  EmptyNote,
  Figure,
  IconButton,
  LoadState,
  PageHeader,
  SaveButton,
  Section,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { DeviceRow } from '../../stock/list/DeviceRow.tsx'
import { InStockSearch } from '../../stock/list/InStockSearch.tsx'
import { type ChosenItem, ChosenItemRow } from './ChosenItemRow.tsx'
import { MissedScanNote, useGoodsScans } from './scanning.tsx'

/** Sends goods to another branch. If the page was opened from a unit or an item, that one is already chosen. */
export function TransferNewPage() {
  const [params] = useSearchParams()
  const [unitId, itemId] = [params.get('device'), params.get('item')]
  const branchesQuery = useShopQuery('/api/v1/transfers/branches')
  const unitQuery = useDeviceQuery(unitId)
  const itemQuery = useItemQuery(itemId)
  const unloadedQuery = [branchesQuery, ...(unitId ? [unitQuery] : []), ...(itemId ? [itemQuery] : [])].find(
    ({ data }) => !data,
  )
  return (
    <div className="space-y-4">
      <PageHeader title="transfer.new" help="transfer.page" />
      {unloadedQuery && <LoadState error={unloadedQuery.error} retry={unloadedQuery.refetch} />}
      {!unloadedQuery && !branchesQuery.data?.length && <EmptyNote text="transfer.noBranch" />}
      {!unloadedQuery && !!branchesQuery.data?.length && (
        <TransferForm
          branches={branchesQuery.data}
          initialUnit={unitQuery.data}
          initialItem={itemQuery.data}
        />
      )}
    </div>
  )
}

interface Props {
  branches: Branch[]
  initialUnit: Device | undefined
  initialItem: ItemRow | undefined
}

const addItem = (items: ChosenItem[], item: ItemRow | undefined) =>
  item && availableQty(item) > 0 && !items.some((other) => other.item.id === item.id)
    ? [...items, { item, qty: 1 }]
    : items

/** Adds one more piece of the item to the transfer, but never more than can be sent. */
const addPiece = (items: ChosenItem[], item: ItemRow) =>
  items.some((line) => line.item.id === item.id)
    ? items.map((line) =>
        line.item.id === item.id ? { item, qty: Math.min(line.qty + 1, availableQty(item)) } : line,
      )
    : addItem(items, item)

function TransferForm({ branches, initialUnit, initialItem }: Props) {
  const navigate = useNavigate()
  const [branchId, setBranchId] = useState<string>()
  const [units, setUnits] = useState(initialUnit ? [initialUnit] : [])
  const [items, setItems] = useState(() => addItem([], initialItem))
  const [note, setNote] = useState('')
  const [picker, setPicker] = useState<'units' | 'items' | null>(null)
  const sendMutation = useShopMutation('POST', () => '/api/v1/transfers')
  const maySeeCost = useIsOwnerOrManager()
  // A shop that sells only accessories has just one list.
  const showsUnits = useTradeLines().devices || initialUnit !== undefined
  const firstListTitle = showsUnits ? 'transfer.phones' : 'transfer.items'

  // Handle scans here, or the app would open the page of the scanned goods.
  const { missed: missedScan, isLookingUp } = useGoodsScans(
    (unit) =>
      setUnits((chosenGoods) =>
        chosenGoods.some(({ id }) => id === unit.id) ? chosenGoods : [...chosenGoods, unit],
      ),
    (item) => setItems((chosenGoods) => addPiece(chosenGoods, item)),
    { isLocked: sendMutation.isPending },
  )

  const totalCost =
    sumOf(units, (unit) => unit.cost_price ?? 0) + sumOf(items, ({ item, qty }) => (item.avg_cost ?? 0) * qty)
  const send = () =>
    sendMutation.mutate(
      {
        to_shop_id: branchId!,
        devices: units.map(({ id }) => id),
        items: items.map(({ item, qty }) => ({ id: item.id, qty })),
        note: note.trim() || null,
      },
      { onSuccess: ({ id }) => navigate(`/transfers/${id}`, { replace: true }) },
    )
  return (
    <Columns>
      <Column>
        {/* Disable the form while the transfer is being sent, because changes would no longer be included. */}
        <fieldset disabled={sendMutation.isPending} className="min-w-0 space-y-2.5 @columns:space-y-4">
          <ChoiceCards
            label="transfer.to"
            help="transfer.to"
            options={branches.map(({ id, name, city }) => ({
              value: id,
              text: { en: [name, city].filter(Boolean).join(' · ') },
            }))}
            value={branchId}
            onChange={setBranchId}
          />
          {missedScan && <MissedScanNote missedScan={missedScan} />}
          {showsUnits && (
            <Section
              title="transfer.phones"
              help="transfer.phones"
              right={
                <ChipButton
                  icon={<Plus size={18} />}
                  text="transfer.addPhone"
                  onClick={() => setPicker('units')}
                />
              }
            >
              {!units.length && <Text text="transfer.noPhones" tone="muted" />}
              {units.length > 0 && (
                <CardList>
                  {units.map((unit) => (
                    <div key={unit.id} className="grid grid-cols-[minmax(0,1fr)_auto] items-center pe-1">
                      <DeviceRow unit={unit} />
                      <IconButton
                        icon={<X size={18} />}
                        label="transfer.remove"
                        onClick={() => setUnits(units.filter((other) => other !== unit))}
                      />
                    </div>
                  ))}
                </CardList>
              )}
            </Section>
          )}
          <Section
            title="transfer.items"
            help="transfer.items"
            right={
              <ChipButton
                icon={<Plus size={18} />}
                text="transfer.addItem"
                onClick={() => setPicker('items')}
              />
            }
          >
            {!items.length && <Text text="transfer.noItems" tone="muted" />}
            {items.length > 0 && (
              <CardList>
                {items.map((line) => (
                  <ChosenItemRow
                    key={line.item.id}
                    {...line}
                    onChange={(qty) =>
                      setItems(items.map((other) => (other === line ? { ...line, qty } : other)))
                    }
                    onRemove={() => setItems(items.filter((other) => other !== line))}
                  />
                ))}
              </CardList>
            )}
          </Section>
        </fieldset>
      </Column>
      <Column isSticky>
        <TextField label="transfer.note" maxLength={500} value={note} onChange={setNote} />
        {maySeeCost && (
          <Figure
            isMain
            tone="stock"
            label="transfer.cost"
            help="transfer.cost"
            value={withCurrency(formatWhole(totalCost))}
          />
        )}
        <SaveButton
          mutation={sendMutation}
          icon={<Send size={20} />}
          // Wait for the goods that were scanned last. The button says that it is waiting. Otherwise the transfer would seem to be
          // sent already.
          disabled={isLookingUp}
          text={isLookingUp ? 'transfer.lookingUp' : 'transfer.send'}
          missingField={!branchId ? 'transfer.to' : units.length + items.length ? undefined : firstListTitle}
          onClick={send}
        />
        <BottomSheet open={picker === 'units'} onClose={() => setPicker(null)} title="transfer.addPhone">
          <InStockSearch
            maxRows={30}
            includesFaulty
            excludedIds={units.map(({ id }) => id)}
            onPick={(unit) => {
              setUnits([...units, unit])
              setPicker(null)
            }}
          />
        </BottomSheet>
        <BottomSheet open={picker === 'items'} onClose={() => setPicker(null)} title="transfer.addItem">
          <ItemPicker
            mode="sell"
            onPick={(item) => {
              setItems((chosenGoods) => addItem(chosenGoods, item))
              setPicker(null)
            }}
          />
        </BottomSheet>
      </Column>
    </Columns>
  )
}
