import { useIsMutating, useMutation } from '@tanstack/react-query'
import { Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { activeShopKey, refreshShopData } from '../../foundation/connection/queries.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { useDraftState, useFormKey, useUnsavedList } from '../../foundation/drafts.ts'
import { formatMoney, formatNumber } from '../../foundation/format/index.ts'
import {
  Alert,
  Badge,
  BottomBar,
  BottomSheet,
  Button,
  CardList,
  DonePanel,
  ErrorNote,
  Figure,
  IconButton,
  ListRow,
  MoneyAmount,
  PageHeader,
  Text,
} from '../../foundation/kit/index.ts'
import { DeviceForm } from '../form/DeviceForm.tsx'
import { blankDeviceLine, type DeviceFormLine, deviceLinePayload, upsertDeviceLine } from '../form/line.ts'
import { deviceTitle } from '../units/labels.ts'

/** Enters the phones that the shop had before it used Veltora. Each has a cost, but no seller and no bill. */
export const OpeningStockPage = () => <OpeningStock key={useFormKey()} />

function OpeningStock() {
  const navigate = useNavigate()
  const [lines, changeLines] = useUnsavedList<DeviceFormLine>('opening-stock/opening.devices')
  const [editedLine, setEditedLine] = useDraftState<DeviceFormLine | null>('opening.editing', null)
  const [wasJustAdded, setWasJustAdded] = useState(false)
  const removeLine = ({ key }: DeviceFormLine) =>
    changeLines((lines) => lines.filter((line) => line.key !== key))
  const { save: saveMutation, isSaving, savedCount } = useSaveOldStock(removeLine)

  function startNewLine() {
    setWasJustAdded(false)
    setEditedLine(blankDeviceLine('', 'walk_in'))
  }
  function saveLine(line: DeviceFormLine) {
    changeLines((lines) => upsertDeviceLine(lines, line))
    setEditedLine(null)
    setWasJustAdded(true)
  }
  function saveAllLines() {
    setWasJustAdded(false)
    saveMutation.mutate(lines)
  }

  return (
    <div className="space-y-4">
      <PageHeader title="opening.kind" help="opening" />
      <Text text="opening.hint" tone="muted" />
      {savedCount > 0 && !isSaving && (
        <DonePanel
          title="opening.saved"
          figure={formatNumber(savedCount)}
          tone={saveMutation.isError ? 'gold' : 'ok'}
        >
          {!lines.length && (
            <Button full variant="secondary" text="nav.stock" onClick={() => navigate('/stock')} />
          )}
        </DonePanel>
      )}
      {lines.length > 0 && (
        <>
          <CardList>
            {lines.map((line) => (
              <ListRow
                key={line.key}
                title={deviceTitle(line)}
                sub={<span className="number">{line.imei1 || line.serial}</span>}
                right={
                  <span className="flex flex-col items-end gap-0.5">
                    <MoneyAmount value={line.cost} tone="ink" />
                    <Badge text={`stock.condition.${line.condition}`} />
                  </span>
                }
                onClick={isSaving ? undefined : () => setEditedLine(line)}
                actions={
                  <IconButton
                    icon={<Trash2 size={18} />}
                    label="purchase.remove"
                    disabled={isSaving}
                    onClick={() => removeLine(line)}
                  />
                }
              />
            ))}
          </CardList>
          {wasJustAdded && <Alert kind="success" text="stock.addedOk" />}
        </>
      )}
      <Button
        full
        variant={lines.length ? 'ghost' : 'primary'}
        icon={<Plus size={20} />}
        text={lines.length ? 'stock.addAnother' : 'purchase.addDevice'}
        disabled={isSaving}
        onClick={startNewLine}
      />
      {lines.length > 0 && (
        <>
          <Figure
            label="common.total"
            help="purchase.openingTotal"
            value={formatMoney(lines.reduce((sum, { cost }) => sum + Number(cost), 0))}
          />
          <BottomBar>
            <div className="w-full space-y-2">
              <ErrorNote error={saveMutation.error} />
              <Button full text="common.save" loading={isSaving} onClick={saveAllLines} />
            </div>
          </BottomBar>
        </>
      )}
      {editedLine && (
        <BottomSheet open onClose={() => setEditedLine(null)} title="purchase.addDevice">
          <DeviceForm
            key={editedLine.key}
            initialLine={editedLine}
            otherLines={lines.filter(({ key }) => key !== editedLine.key)}
            draftKey="opening-line"
            allowsFurtherUnits
            onSave={saveLine}
          />
        </BottomSheet>
      )}
    </div>
  )
}

const mutationOptions = { mutationKey: ['opening-stock'] }

/** Saves the units one by one and stops at the first that is refused. */
function useSaveOldStock(onLineSaved: (line: DeviceFormLine) => void) {
  const [savedCount, setSavedCount] = useState(0)
  const isSaving = useIsMutating(mutationOptions) > 0
  const saveMutation = useMutation({
    ...mutationOptions,
    async mutationFn(lines: DeviceFormLine[]) {
      const shopId = activeShopKey()
      setSavedCount(0)
      for (const line of lines) {
        const { device, cost, ...otherFields } = deviceLinePayload(line)
        // Without the idempotency key, a laptop without a serial number could be saved twice.
        await apiPost(
          '/api/v1/devices/opening-stock',
          { ...device, ...otherFields, cost_price: cost },
          { shopId, idempotencyKey: line.key, skipScreenRefresh: true },
        )
        onLineSaved(line)
        setSavedCount((count) => count + 1)
      }
    },
    onSettled: () => refreshShopData(),
  })
  return { save: saveMutation, isSaving, savedCount }
}
