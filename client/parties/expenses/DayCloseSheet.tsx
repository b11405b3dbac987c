import type { DayClosePreview } from '../../../contract/money/expenses.ts'
import { refreshShopData, useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { isPreviewStale } from '../../foundation/corrections/index.ts'
import { formatDate, localDate } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  Form,
  KeyValueRow,
  LoadState,
  MoneyAmount,
  SaveButton,
  Text,
} from '../../foundation/kit/index.ts'

interface Props {
  /** The counted amount, as typed. */
  countedAmount: string
  onCount: (countedAmount: string) => void
  onDayClosed: () => void
  onClose: () => void
}

/**
 * Closes the day: the user counts the cash in the drawer, and the count is saved with the expected amount. Each day is closed
 * once.
 */
export function DayCloseSheet({ countedAmount, onCount, onDayClosed, onClose }: Props) {
  const {
    data: drawer,
    error,
    refetch,
  } = useShopQuery('/api/v1/expenses/day-close/preview', {
    staleTime: 0,
  })
  const closeDayMutation = useShopMutation('POST', () => '/api/v1/expenses/day-close')
  const save = () =>
    closeDayMutation.mutate(
      { counted: Number(countedAmount), drawer_token: drawer!.drawer_token },
      { onSuccess: onDayClosed, onError: (failure) => isPreviewStale(failure) && void refreshShopData() },
    )
  return (
    <BottomSheet open onClose={onClose} title="expense.dayClose">
      {drawer ? (
        <Form onSubmit={save}>
          {drawer.date !== localDate() && (
            <Text text={{ en: formatDate(drawer.date) }} bold className="mb-3" />
          )}
          <ExpectedCash drawer={drawer} />
          {drawer.closed ? (
            <Text text="expense.alreadyClosed" align="center" tone="emerald" bold className="py-2" />
          ) : (
            <>
              <AmountField
                label="expense.counted"
                help="expense.counted"
                autoFocus
                value={countedAmount}
                onChange={onCount}
              />
              {/* Reserve the space of the difference, so that the sheet doesn't grow when the first digit is typed. */}
              <div className={countedAmount ? '' : 'invisible'}>
                <KeyValueRow
                  k="expense.difference"
                  help="expense.difference"
                  v={<MoneyAmount signed value={Number(countedAmount) - drawer.expected} />}
                />
              </div>
              {drawer.last_difference !== 0 && (
                <KeyValueRow
                  k="expense.lastDifference"
                  v={<MoneyAmount signed value={drawer.last_difference} />}
                />
              )}
              <SaveButton mutation={closeDayMutation} text="expense.dayClose" disabled={!countedAmount} />
            </>
          )}
        </Form>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </BottomSheet>
  )
}

/** Shows how much cash must be in the drawer, and why. Cash since midnight belongs to the next day, but is in the drawer, too. */
const ExpectedCash = ({ drawer }: { drawer: DayClosePreview }) => (
  <div className="rounded-card border border-line bg-ground px-4 py-2">
    {(
      [
        ['expense.opening', drawer.opening],
        ['expense.in', drawer.cash_in],
        ['expense.out', drawer.cash_out],
      ] as const
    ).map(([text, amount]) => (
      <KeyValueRow key={text} k={text} help={text} v={<MoneyAmount value={amount} tone="ink" />} />
    ))}
    {drawer.since_midnight !== 0 && (
      <KeyValueRow k="expense.sinceMidnight" v={<MoneyAmount value={drawer.since_midnight} tone="ink" />} />
    )}
    <div className="border-t border-line">
      <KeyValueRow
        k="expense.expected"
        help="expense.expected"
        v={<MoneyAmount value={drawer.expected} tone="ink" size="lg" />}
      />
    </div>
  </div>
)
