import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { BottomBar, Button, ChipButton, ShrinkToFitNumber, Text } from '../../foundation/kit/index.ts'
import { type DeviceAction, isDeleteAction } from './actions.ts'
import { useUnitMoneyQuery } from './money/unitMoney.ts'

/** Shows actions as large buttons in two columns. */
export const ActionGrid = ({ actions }: { actions: DeviceAction[] }) =>
  actions.length > 0 && (
    <div className="grid grid-cols-2 gap-2">
      {actions.map(({ key, label, run }) => (
        <Button
          key={key}
          type="button"
          text={label}
          variant="secondary"
          size="md"
          className="px-2! last:odd:col-span-2"
          onClick={run}
        />
      ))}
    </div>
  )

/** Shows the price and the main action at the bottom of the screen. */
export function MainActionBar({ unit, action: { label, run } }: { unit: Device; action: DeviceAction }) {
  const salePrice = useUnitMoneyQuery(unit.id).data?.summary.sold_for
  const isSold = unit.status === 'sold'
  const price = isSold ? salePrice : unit.asking_price
  return (
    <BottomBar>
      {price != null && (
        <div className="flex-1 wide:w-64 wide:flex-none">
          <Text text={isSold ? 'unit.soldFor' : 'stock.asking'} size="sm" tone="muted" />
          <ShrinkToFitNumber className="text-2xl">{formatMoney(price)}</ShrinkToFitNumber>
        </div>
      )}
      <Button type="button" className="flex-1 wide:max-w-sm" text={label} onClick={run} />
    </BottomBar>
  )
}

export function MoreActions({ actions }: { actions: DeviceAction[] }) {
  const [isOpen, setOpen] = useState(false)
  if (!actions.length) return null
  return (
    <div className="card overflow-hidden">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex min-h-14 w-full items-center gap-2 bg-surface px-4 -outline-offset-2 hover:shade"
      >
        <Text text="dview.more" bold /> <span className="number text-sm text-muted">{actions.length}</span>
        <ChevronDown
          size={20}
          className={`ms-auto text-muted transition-transform ${isOpen ? 'rotate-180' : ''}`}
        />
      </button>
      {isOpen && (
        <div className="grid gap-2 px-4 pt-1 pb-4 @lg:grid-cols-2">
          {actions.map((action) => (
            <ChipButton
              key={action.key}
              text={action.label}
              onClick={action.run}
              {...((isDeleteAction(action) || action.key === 'writeOff') && {
                tone: 'border-payable/30 bg-payable-tint text-payable',
              })}
            />
          ))}
        </div>
      )}
    </div>
  )
}
