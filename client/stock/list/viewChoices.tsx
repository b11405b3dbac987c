/*
 * Holds the user's choice of layout and columns for the stock list, and the controls to change it.
 * useViewChoices reads the saved choice once, then updates the state and local storage together on
 * each change. The two controls keep no copy of the choice: they get it as value and report
 * changes through onChange.
 */
import { Columns3 } from 'lucide-react'
import { useState } from 'react'
import { defaultStockFields, type StockColumnKey, stockColumnKeys } from '../../../contract/stock/lists.ts'
import {
  readFromLocalStorage,
  readTextFromLocalStorage,
  writeTextToLocalStorage,
  writeToLocalStorage,
} from '../../foundation/connection/localStorage.ts'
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

/**
 * Each name is also the end of a text key, such as stock.view.cards, so a new view needs a text as
 * well.
 */
const stockViews = ['cards', 'table', 'grid', 'list'] as const
export type StockView = (typeof stockViews)[number]

/**
 * A missing or unknown stored name gives 'cards'.
 */
const readStoredView = () =>
  stockViews.find((view) => view === readTextFromLocalStorage('stock.view')) ?? 'cards'

function readStoredFields(): StockColumnKey[] {
  // One unknown key rejects the whole stored list and brings back the defaults. An empty list
  // passes, so a user who unticked every column keeps that choice.
  const storedFields = readFromLocalStorage<StockColumnKey[]>('stock.fields')
  return Array.isArray(storedFields) && storedFields.every((key) => stockColumnKeys.includes(key))
    ? storedFields
    : defaultStockFields
}

/** The chosen view and columns of the stock list. They are saved on this device, for all shops. */
export function useViewChoices() {
  // The functions are passed, not called, so that React reads the storage only for the first
  // render.
  const [view, setView] = useState<StockView>(readStoredView)
  const [fields, setFields] = useState(readStoredFields)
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

export type ViewChoices = ReturnType<typeof useViewChoices>

interface ChoiceProps<Value> {
  value: Value
  onChange: (value: Value) => void
}

export function StockViewSwitch(choiceProps: ChoiceProps<StockView>) {
  const { pick } = useUiLanguage()
  return (
    <section aria-label={pick('stock.view.title')} className="min-w-0 flex-1">
      <WithHelp help="stock.view">
        <SegmentedChoice
          options={stockViews.map((value) => ({ value, text: `stock.view.${value}` as const }))}
          {...choiceProps}
        />
      </WithHelp>
    </section>
  )
}

export function StockFieldsPicker({ value, onChange }: ChoiceProps<StockColumnKey[]>) {
  const [isOpen, setOpen] = useState(false)
  const closeSheet = () => setOpen(false)
  // Goes through all known keys instead of appending the new one, so the result keeps their fixed
  // order. With keys a, b, c and only c visible, ticking a gives a, c. Each tick is reported at
  // once; closing the sheet saves nothing further.
  const toggleColumn = (toggledKey: StockColumnKey, isVisible: boolean) =>
    onChange(stockColumnKeys.filter((key) => (key === toggledKey ? isVisible : value.includes(key))))
  return (
    <>
      <ChipButton icon={<Columns3 size={18} />} text="stock.fields.button" onClick={() => setOpen(true)} />
      <BottomSheet open={isOpen} onClose={closeSheet} title="stock.fields.title">
        <WithHelp help="stock.fields">
          <Text text="stock.fields.hint" size="sm" tone="muted" />
        </WithHelp>
        <div className="my-2 grid grid-cols-2 gap-x-3">
          {stockColumns.map(({ key, label }) => (
            <Checkbox
              key={key}
              text={label}
              value={value.includes(key)}
              onChange={(isVisible) => toggleColumn(key, isVisible)}
            />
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
          <Button full text="common.done" onClick={closeSheet} />
        </BottomBar>
      </BottomSheet>
    </>
  )
}
