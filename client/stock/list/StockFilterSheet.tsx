/*
 * Shows all the filters in a bottom sheet: groups of tick boxes for `selection`, and a section of
 * single fields for `extraFilters`. It keeps no draft. Each change builds a complete new object
 * from the props and hands it to the parent, whose next render brings back the new ticks and the
 * new number of units on the button. `StockFilterSheet` draws the groups itself and passes
 * everything about the extra filters on to `MoreFilters`.
 */
import type { CatalogueBrand } from '../../../contract/catalogue.ts'
import { defaultGrades, deviceConditions, ptaAnswers } from '../../../contract/stock/values.ts'
import { formatWhole } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomBar,
  BottomSheet,
  Button,
  Checkbox,
  Form,
  LabelledSelect,
  OnOffField,
  Section,
  Text,
  TextField,
  toggleValue,
} from '../../foundation/kit/index.ts'
import { buildTextKey, fillIn, nameOf, type TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { useDeviceOptionsQuery } from '../reads.ts'
import { gradeLabel } from '../units/labels.ts'
import { emptyExtraFilters, emptySelection, type StockExtraFilters, type StockSelection } from './filters.ts'

/**
 * The two parts of the filters with their callbacks, shared by this sheet and the row of chips.
 * `selection` holds a list of values for each group, `extraFilters` one value for each field. Both
 * callbacks expect the complete object, not just the change.
 */
export interface FilterControls {
  selection: StockSelection
  onSelection: (selection: StockSelection) => void
  extraFilters: StockExtraFilters
  onExtraFilters: (extraFilters: StockExtraFilters) => void
}

interface Props extends FilterControls {
  open: boolean
  onClose: () => void
  /** The brands that occur in the list. */
  brands: (CatalogueBrand & { count: number })[]
  canSeeCost: boolean
  /**
   * May be empty while the names are loading. The select then has only its choice for all
   * suppliers.
   */
  suppliers: { id: string; name: string }[]
  /** The number of units that match the filters. `undefined`: the list is still loading. */
  visibleCount: number | undefined
}

/**
 * One tick box. `value` is what the selection stores, such as a brand id, and `label` is what the
 * user reads.
 */
interface FilterOption {
  value: string
  label: TextValue
  /**
   * Set for brands only. The other groups have fixed options without a number.
   */
  count?: number
}
/**
 * Builds the text key from the prefix and the value, so a value added to one of these lists also
 * needs a text under that prefix.
 */
const createFilterOptions = (prefix: string, values: readonly string[]) =>
  values.map((value): FilterOption => ({ value, label: buildTextKey(prefix, value) }))

/** Chooses the filters. Every change applies immediately, so the button only closes the sheet. */
export function StockFilterSheet({
  open,
  onClose,
  selection,
  onSelection,
  brands,
  visibleCount,
  ...moreFilterProps
}: Props) {
  const { pick } = useUiLanguage()
  // Draws one group of tick boxes, or nothing if it has no options, so that the brand heading
  // doesn't stand alone before any units have loaded. A tick changes only its own group: with
  // in_stock selected, ticking sold gives a status list of both and leaves brand, condition and
  // PTA as they were.
  const renderGroup = (
    filterName: keyof StockSelection,
    title: TextValue,
    help: HelpTerm,
    options: FilterOption[],
  ) =>
    options.length > 0 && (
      <Section title={title} help={help}>
        <div className="grid grid-cols-2 gap-x-4">
          {options.map(({ value, ...option }) => (
            <FilterTick
              key={value}
              {...option}
              isSelected={selection[filterName].includes(value)}
              onClick={() =>
                onSelection({ ...selection, [filterName]: toggleValue(selection[filterName], value) })
              }
            />
          ))}
        </div>
      </Section>
    )
  // Makes two calls because each callback replaces only its own part of the filters. The sheet
  // stays open, so the user can go on choosing.
  const clearFilters = () => {
    onSelection(emptySelection)
    moreFilterProps.onExtraFilters(emptyExtraFilters)
  }
  return (
    <BottomSheet open={open} onClose={onClose} title="sfx.filters">
      <Form focus={false} onSubmit={onClose}>
        <Text text="sfx.hint" size="sm" tone="muted" />
        {renderGroup(
          'status',
          'sfx.status',
          'stock.statusFilter',
          createFilterOptions('stock.status.', ['in_stock', 'on_loan', 'in_repair', 'faulty', 'sold']),
        )}
        {renderGroup(
          'brand',
          'sfx.brand',
          'stock.brands',
          brands.map((brand) => ({ value: brand.id, label: nameOf(brand), count: brand.count })),
        )}
        {renderGroup(
          'condition',
          'stock.conditionShort',
          'device.condition',
          createFilterOptions('stock.condition.', deviceConditions),
        )}
        {renderGroup('pta', 'stock.ptaShort', 'device.pta', createFilterOptions('stock.pta.', ptaAnswers))}
        <MoreFilters {...moreFilterProps} />
        <BottomBar>
          <Button
            type="button"
            variant="secondary"
            size="md"
            text="sfx.clearAll"
            className="shrink-0"
            onClick={clearFilters}
          />
          <Button
            full
            text={{
              en: fillIn(pick('sfx.showN'), {
                n: visibleCount === undefined ? '…' : formatWhole(visibleCount),
              }),
            }}
          />
        </BottomBar>
      </Form>
    </BottomSheet>
  )
}

/**
 * Doesn't get the option's `value`, because the caller has already bound it in `onClick`. The
 * count is compared with `undefined`, so a 0 would be shown too.
 */
const FilterTick = ({
  isSelected,
  label,
  count,
  onClick,
}: Omit<FilterOption, 'value'> & { isSelected: boolean; onClick: () => void }) => (
  <div className="flex items-center justify-between gap-1">
    <Checkbox text={label} value={isSelected} onChange={onClick} />
    {count !== undefined && <span className="number text-xs text-muted">{count}</span>}
  </div>
)

function MoreFilters({
  extraFilters,
  onExtraFilters,
  canSeeCost,
  suppliers,
}: Pick<Props, 'extraFilters' | 'onExtraFilters' | 'canSeeCost' | 'suppliers'>) {
  const { pick } = useUiLanguage()
  // Connects a field to the filter of the same name. The type parameter ties the type of `value`
  // to that of `onChange`, so a text filter can't be spread into a field of another type
  // unnoticed.
  const fieldProps = <Name extends keyof StockExtraFilters>(name: Name) => ({
    value: extraFilters[name],
    // Copies the other filters first, because the callback replaces the whole object. Choosing 8
    // GB sends all the present values with `ram` set to '8'.
    onChange: (value: StockExtraFilters[Name]) => onExtraFilters({ ...extraFilters, [name]: value }),
  })
  // Include the built-in grades: units may still have one of them after the shop has defined its own.
  const grades = [...new Set([...(useDeviceOptionsQuery().data?.grades ?? []), ...defaultGrades])]
  // Shared by the price and cost limits, so that all four take whole amounts of the same maximum
  // length.
  const amountProps = { compact: true, decimals: 0, maxLength: 11 }
  return (
    <Section title="sfx.more" help="stock.filters">
      <div className="grid grid-cols-2 gap-3">
        <AmountField label="devx.priceMin" {...amountProps} {...fieldProps('min')} />
        <AmountField label="devx.priceMax" {...amountProps} {...fieldProps('max')} />
        <LabelledSelect<string>
          label="devx.grade"
          emptyChoiceText="devx.anyGrade"
          options={grades.map((value) => ({ value, text: { en: gradeLabel(value) } }))}
          {...fieldProps('grade')}
        />
        <LabelledSelect
          label="devx.ram"
          emptyChoiceText="devx.anyRam"
          options={[2, 3, 4, 6, 8, 12, 16].map((gb) => ({
            value: String(gb),
            text: { en: `\u200e${gb} GB` },
          }))}
          {...fieldProps('ram')}
        />
        <LabelledSelect
          label="stock.fx.age"
          emptyChoiceText="common.all"
          options={[30, 60, 90].map((n) => ({
            value: String(n),
            text: { en: fillIn(pick('stock.fx.olderThan'), { n }) },
          }))}
          {...fieldProps('age')}
        />
        <LabelledSelect
          label="stock.fx.supplier"
          emptyChoiceText="common.all"
          options={suppliers.map(({ id, name }) => ({ value: id, text: { en: name } }))}
          {...fieldProps('supplier')}
        />
        <div className="col-span-2">
          <TextField label="stock.shelf" maxLength={60} {...fieldProps('shelf')} />
        </div>
        {canSeeCost && <AmountField label="stock.fx.costMin" {...amountProps} {...fieldProps('costMin')} />}
        {canSeeCost && <AmountField label="stock.fx.costMax" {...amountProps} {...fieldProps('costMax')} />}
        <div className="col-span-2">
          <OnOffField asCheckbox text="devx.lockUnchecked" {...fieldProps('lock')} />
        </div>
      </div>
    </Section>
  )
}
