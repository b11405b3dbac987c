/*
 * Keeps the chosen report, the period, the grouping and the number of days in one component, so
 * that they outlast a switch from one report to another. The first column shows the inputs that
 * the chosen report uses, and the second mounts just that report, which then loads its own data.
 * Dates are turned into real days before they are passed down, and typed days are first debounced
 * and forced into their range. Owners and managers also get a button that opens the sheet for
 * changing many prices at once.
 */
import { Tags } from 'lucide-react'
import { useState } from 'react'
import { useSearchParams } from 'react-router'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { clampRange } from '../../foundation/format/index.ts'
import {
  Column,
  Columns,
  DateField,
  NumberField,
  PageHeader,
  SegmentedChoice,
  SquareButton,
  Tabs,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { type DayOrOffset, useResolvedDay } from '../../foundation/today.ts'
import { BulkPriceSheet } from './BulkPriceSheet.tsx'
import { DeadStockReport, ReorderList, StockValueReport } from './StockReports.tsx'
import { MoversReport, ProfitReport, SuppliersReport } from './TradeReports.tsx'

/**
 * `as const` keeps each value as a literal type, so `kind` can't hold any other text. A value is
 * also the end of the help key `items.r.${kind}` and is compared in the second column, so a new
 * entry needs a help text and a branch there too.
 */
const itemReportKinds = [
  { value: 'low', text: 'acc.r.low' },
  { value: 'value', text: 'acc.r.valuation' },
  { value: 'movers', text: 'acc.r.movers' },
  { value: 'profit', text: 'acc.r.profit' },
  { value: 'dead', text: 'acc.r.dead' },
  { value: 'suppliers', text: 'acc.r.suppliers' },
] as const

/** For how many days an item in the report about dead stock hasn't been sold. */
const unsoldDays = { default: 60, min: 7, max: 730 }
/**
 * An empty field, "0" and text that isn't a number are falsy after `Number`, so they give the
 * default of 60. The limits apply afterwards: "3" becomes 7, "-5" becomes 7 and "1000" becomes
 * 730.
 */
const parseDays = (typedDays: string) =>
  Math.min(unsoldDays.max, Math.max(unsoldDays.min, Number(typedDays) || unsoldDays.default))

/**
 * Shows the reports about items, at first for the last 30 days: `from: -29` is 29 days ago. All roles may open them: the server
 * leaves out the costs for users who may not see them.
 */
export function AccessoryReportsPage() {
  // Only the first render uses this value, as the initial state below. Later the tabs change the
  // state and leave the URL as it is.
  const kindInUrl = useSearchParams()[0].get('kind')
  // A missing or unknown kind in the URL finds no entry and falls back to 'low'.
  const [kind, setKind] = useState(itemReportKinds.find(({ value }) => value === kindInUrl)?.value ?? 'low')
  // Holds offsets until the user picks a day. `clampRange` then returns both ends, so one choice
  // replaces the whole pair.
  const [chosenDates, setChosenDates] = useState<Record<'from' | 'to', DayOrOffset>>({ from: -29, to: 0 })
  const [from, to] = [useResolvedDay(chosenDates.from), useResolvedDay(chosenDates.to)]
  const [groupBy, setGroupBy] = useState<'category' | 'brand'>('category')
  // Holds the text as typed, so that the field can be empty for a moment. When the user leaves the
  // field, the text is replaced by the number in range that the report uses.
  const [typedDays, setTypedDays] = useState(String(unsoldDays.default))
  // Wait until the user has stopped typing. Otherwise typing "120" would also load the reports for 1 and 12 days.
  const days = parseDays(useDebouncedText(typedDays))
  // The sheet stays mounted and just gets another `open`, which is why its inputs survive closing.
  const [isChangingPrices, setChangingPrices] = useState(false)
  const mayChangePrices = useIsOwnerOrManager()
  // The keys are the names of the query parameters, because the reports pass this object on to
  // `queryString`.
  const dates = { date_from: from, date_to: to }
  return (
    <>
      <PageHeader
        title="acc.reports"
        help="items.r.page"
        right={
          mayChangePrices && (
            <SquareButton
              icon={<Tags size={20} />}
              text="acc.bulkPrice"
              onClick={() => setChangingPrices(true)}
            />
          )
        }
      />
      <Columns split="narrow-wide">
        <Column isSticky>
          <Tabs options={itemReportKinds} value={kind} onChange={setKind} help={`items.r.${kind}`} />
          {(kind === 'movers' || kind === 'profit' || kind === 'suppliers') && (
            <div className="grid grid-cols-2 gap-3">
              <DateField
                label="report.from"
                help="common.period"
                value={from}
                onChange={(day) => day && setChosenDates(clampRange(day, to, 'from'))}
              />
              <DateField
                label="report.to"
                help="common.period"
                value={to}
                onChange={(day) => day && setChosenDates(clampRange(from, day, 'to'))}
              />
            </div>
          )}
          {kind === 'profit' && (
            <WithHelp help="items.r.group">
              <SegmentedChoice
                options={[
                  { value: 'category', text: 'acc.r.byCategory' },
                  { value: 'brand', text: 'acc.r.byBrand' },
                ]}
                value={groupBy}
                onChange={setGroupBy}
              />
            </WithHelp>
          )}
          {kind === 'dead' && (
            <NumberField
              label="acc.r.notSoldFor"
              help="items.r.notSoldFor"
              hint="acc.r.days"
              decimals={0}
              value={typedDays}
              onChange={setTypedDays}
              onBlur={() => setTypedDays(String(parseDays(typedDays)))}
            />
          )}
        </Column>
        <Column>
          {kind === 'low' && <ReorderList />}
          {kind === 'value' && <StockValueReport />}
          {kind === 'movers' && <MoversReport dates={dates} />}
          {kind === 'profit' && <ProfitReport dates={dates} groupBy={groupBy} />}
          {kind === 'dead' && <DeadStockReport days={days} />}
          {kind === 'suppliers' && <SuppliersReport dates={dates} />}
        </Column>
      </Columns>
      <BulkPriceSheet open={isChangingPrices} onClose={() => setChangingPrices(false)} />
    </>
  )
}
