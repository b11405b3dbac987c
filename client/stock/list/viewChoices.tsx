import { Columns3 } from 'lucide-react'
import { useState } from 'react'
import { defaultStockFields, type StockColumnKey, stockColumnKeys } from '../../../contract/stock/lists.ts'
import {
  readFromLocalStorage,
  readTextFromLocalStorage,
  writeTextToLocalStorage,
  writeToLocalStorage,
} from '../../foundation/connection/localStorage.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import {
  BottomBar,
  BottomSheet,
  Button,
  Checkbox,
  ChipButton,
  SegmentedChoice,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { stockColumns } from './columns.ts'

const stockViews = ['cards', 'table', 'grid', 'list'] as const
export type StockView = (typeof stockViews)[number]

const readView = () => stockViews.find((view) => view === readTextFromLocalStorage('stock.view')) ?? 'cards'

function readFields(): StockColumnKey[] {
  const kept = readFromLocalStorage<StockColumnKey[]>('stock.fields')
  return Array.isArray(kept) && kept.every((key) => stockColumnKeys.includes(key)) ? kept : defaultStockFields
}

/** The chosen view and columns of the stock list. They are saved on this device, for all shops. */
export function useViewChoices() {
  const [view, setView] = useState<StockView>(readView)
  const [fields, setFields] = useState(readFields)
  return {
    view,
    fields,
    chooseView(view: StockView) {
      setView(view)
      writeTextToLocalStorage('stock.view', view)
    },
    chooseFields(fields: StockColumnKey[]) {
      setFields(fields)
      writeToLocalStorage('stock.fields', fields)
    },
  }
}

interface Choice<Value> {
  value: Value
  onChange: (value: Value) => void
}

export function StockViewSwitch(choice: Choice<StockView>) {
  const { pick } = useUiLanguage()
  return (
    <section aria-label={pick('stock.view.title')} className="min-w-0 flex-1">
      <WithHelp help="stock.view">
        <SegmentedChoice
          options={stockViews.map((value) => ({ value, text: `stock.view.${value}` as const }))}
          {...choice}
        />
      </WithHelp>
    </section>
  )
}

/** Columns that only phones, tablets and watches need. A laptop shows its serial number in the IMEI column. */
const ofMobiles: StockColumnKey[] = ['pta', 'sim_time', 'region', 'sim', 'simlock', 'imei2', 'serial']

export function StockFieldsPicker({ value, onChange }: Choice<StockColumnKey[]>) {
  const [isOpen, setOpen] = useState(false)
  const { mobiles } = useTradeLines()
  const offered = stockColumns.filter(({ key }) => mobiles || !ofMobiles.includes(key))
  const close = () => setOpen(false)
  const tick = (ticked: StockColumnKey, on: boolean) =>
    onChange(stockColumnKeys.filter((key) => (key === ticked ? on : value.includes(key))))
  return (
    <>
      <ChipButton icon={<Columns3 size={18} />} text="stock.fields.button" onClick={() => setOpen(true)} />
      <BottomSheet open={isOpen} onClose={close} title="stock.fields.title">
        <WithHelp help="stock.fields">
          <Text text="stock.fields.hint" size="sm" tone="muted" />
        </WithHelp>
        <div className="my-2 grid grid-cols-2 gap-x-3">
          {offered.map(({ key, label }) => (
            <Checkbox key={key} text={label} value={value.includes(key)} onChange={(on) => tick(key, on)} />
          ))}
        </div>
        <BottomBar>
          <Button
            full
            variant="secondary"
            size="md"
            text="stock.fields.reset"
            onClick={() => onChange(defaultStockFields)}
          />
          <Button full text="common.done" onClick={close} />
        </BottomBar>
      </BottomSheet>
    </>
  )
}
