/*
 * Asks the server for a price hint on a model and turns the reply into at most four lines about
 * the last sale, the price range, the cost and the units in stock. Each line appears only if its
 * figures exist, and the card disappears when none are left. If the parent passes `onUse`, a
 * button hands it the suggested price.
 */
import type { DeviceCondition } from '../../../contract/stock/values.ts'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import { formatDate, formatWhole } from '../../foundation/format/index.ts'
import { ChipButton, DotSeparated, Notice } from '../../foundation/kit/index.ts'
import { fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

interface Props {
  modelId?: string | null
  storageId?: string | null
  condition?: DeviceCondition
  /** The unit whose price is entered. Its own price isn't included in the suggestion. */
  excludeDeviceId?: string
  /**
   * Without this callback the card only informs and has no button.
   */
  onUse?: (price: number) => void
}

/**
 * The `basis` in the reply selects the title, so a new basis needs an entry here.
 */
const titleByBasis = {
  exact: 'hint.titleExact',
  condition: 'hint.titleCondition',
  model: 'hint.titleModel',
  stock: 'hint.titleStock',
} as const

/** Suggests a price from the shop's own trade with this model. Without data, or after an error, nothing is shown. */
export function PriceHintCard({ modelId, storageId, condition, excludeDeviceId, onUse }: Props) {
  const { pick } = useUiLanguage()
  const query = queryString({
    model_id: modelId,
    storage_id: storageId,
    condition,
    exclude_device_id: excludeDeviceId,
  })
  // Without a model the path is null. Returning early here instead would skip the query hook on
  // some renders, which React doesn't allow.
  const path = modelId ? (`/api/v1/devices/price-hint${query}` as const) : null
  const { data: hint } = useShopQuery(path, { isTransient: true })
  // Either figure is enough: a model with no samples but 2 similar units in stock still gets past
  // this check.
  if (!hint || (!hint.samples && !hint.in_stock_same)) return null

  const { last: lastSale } = hint
  const rangePlaceholders = (n: number, low: number, high: number) => ({
    n,
    a: formatWhole(low),
    b: formatWhole(high),
  })
  // Entries that don't apply become falsy and are filtered out at the end. The last sale is an
  // array of facts, so a missing `days_to_sell` drops only that fact, while 0 days is still shown.
  // A single sample gives no range line, because its low and high would be the same price.
  const lines = [
    lastSale && [
      fillIn(pick('hint.last'), { p: formatWhole(lastSale.price), d: formatDate(lastSale.date) }),
      lastSale.days_to_sell !== null && fillIn(pick('hint.soldIn'), { n: lastSale.days_to_sell }),
    ],
    hint.samples > 1 && fillIn(pick('hint.range'), rangePlaceholders(hint.samples, hint.low, hint.high)),
    hint.cost_median && fillIn(pick('hint.cost'), { p: formatWhole(hint.cost_median) }),
    // Leave out this line if no unit in stock has an asking price.
    hint.stock_asking_high &&
      fillIn(
        pick('hint.inStock'),
        rangePlaceholders(hint.in_stock_same, hint.stock_asking_low, hint.stock_asking_high),
      ),
  ].filter(Boolean)
  // Still possible after the first check: 2 units in stock without an asking price, and no sales
  // or cost, leave no lines.
  if (!lines.length) return null

  return (
    <Notice tone="stock" title={titleByBasis[hint.basis]} help="price.hint" testid="price-hint">
      <ul className="text-ink">
        {lines.map((facts, index) => (
          <li key={index}>
            <DotSeparated>{facts}</DotSeparated>
          </li>
        ))}
      </ul>
      {onUse && hint.suggested > 0 && (
        <ChipButton
          text={withValues('hint.use', { p: formatWhole(hint.suggested) })}
          onClick={() => onUse(hint.suggested)}
        />
      )}
    </Notice>
  )
}
