import { useEffect, useState } from 'react'
import type { Day } from '../../../contract/days.ts'
import type { CashAccount } from '../../../contract/ledger/accounts.ts'
import type { DayClose } from '../../../contract/ledger/expenses.ts'
import { refreshShopData, useShopQuery } from '../../foundation/connection/queries.ts'
import { useCashAccountsQuery } from '../../foundation/connection/reads.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { isPreviewStale } from '../../foundation/corrections/index.ts'
import { formatDate, formatMoney, localDate } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  Button,
  DonePanel,
  Form,
  KeyValueRow,
  LoadState,
  MoneyAmount,
  Notice,
  SaveButton,
  Text,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { EditAccountSheet } from '../accounts/AccountForms.tsx'

interface Props {
  /** The counted amount, as typed. */
  countedAmount: string
  onCount: (countedAmount: string) => void
  onClosed: (day: DayClose) => void
  onClose: () => void
}

/**
 * Closes the day: the user counts the cash in the drawer, and the count is saved with the expected amount. Each day is closed
 * once.
 */
export function DayCloseSheet({ countedAmount, onCount, onClosed, onClose }: Props) {
  const { data: drawer, error, refetch } = useDrawerOfOneDay()
  const closeDay = useShopMutation('POST', () => '/api/v1/expenses/day-close')
  /** The expected amount that the user has seen. Set if another till has moved cash during the count. */
  const [expectedBefore, setExpectedBefore] = useState<number>()
  // If the day is already closed, show the figures that were saved with its count.
  const figures = drawer?.close ?? drawer
  function save() {
    const { date, expected, drawer_token } = drawer!
    setExpectedBefore(undefined)
    closeDay.mutate(
      { date, counted: Number(countedAmount), drawer_token },
      {
        onSuccess: onClosed,
        onError(failure) {
          if (!isPreviewStale(failure)) return
          setExpectedBefore(expected)
          void refreshShopData()
        },
      },
    )
  }
  const cashMoved = expectedBefore === undefined || !drawer ? 0 : drawer.expected - expectedBefore
  return (
    <BottomSheet open onClose={onClose} title="expense.dayClose">
      {figures && figures.date !== localDate() && (
        <Text text={{ en: formatDate(figures.date) }} bold className="mb-3" />
      )}
      {!figures && <LoadState error={error} retry={refetch} />}
      {figures && (
        <Form onSubmit={save}>
          <ExpectedCash figures={figures} />
          {drawer?.close ? (
            <ClosedDay day={drawer.close} />
          ) : (
            <>
              <CountedCash figures={figures} countedAmount={countedAmount} onCount={onCount} />
              {cashMoved !== 0 && (
                <Notice
                  title={withValues(cashMoved > 0 ? 'expense.cameIn' : 'expense.wentOut', {
                    n: formatMoney(Math.abs(cashMoved)),
                  })}
                />
              )}
              <SaveButton mutation={closeDay} text="expense.dayClose" disabled={!countedAmount} />
            </>
          )}
        </Form>
      )}
    </BottomSheet>
  )
}

type DrawerFigures = Omit<DayClose, 'counted' | 'difference' | 'user_name'>

/** Shows how much cash must be in the drawer, and why. */
const ExpectedCash = ({ figures }: { figures: DrawerFigures }) => (
  <div className="rounded-card border border-line bg-ground px-4 py-2">
    {(
      [
        ['expense.opening', figures.opening],
        ['expense.in', figures.cash_in],
        ['expense.out', figures.cash_out],
      ] as const
    ).map(([text, amount]) => (
      <KeyValueRow key={text} k={text} help={text} v={<MoneyAmount value={amount} tone="ink" />} />
    ))}
    {figures.since_midnight !== 0 && (
      <KeyValueRow k="expense.sinceMidnight" v={<MoneyAmount value={figures.since_midnight} tone="ink" />} />
    )}
    <div className="border-t border-line">
      <KeyValueRow
        k="expense.expected"
        help="expense.expected"
        v={<MoneyAmount value={figures.expected} tone="ink" size="lg" />}
      />
    </div>
  </div>
)

const ClosedDay = ({ day }: { day: DayClose }) => (
  <>
    <Text text="expense.alreadyClosed" align="center" tone="emerald" bold className="py-2" />
    <KeyValueRow k="expense.counted" v={<MoneyAmount value={day.counted} tone="ink" size="lg" />} />
    <KeyValueRow k="expense.difference" help="expense.difference" v={<Difference value={day.difference} />} />
    <DifferenceAdvice day={day} difference={day.difference} />
    <KeyValueRow k="expense.closedBy" v={<bdi>{day.user_name}</bdi>} />
  </>
)

/** The field for the counted cash. Below it stands the difference from the expected amount. */
function CountedCash({
  figures,
  countedAmount,
  onCount,
}: Pick<Props, 'countedAmount' | 'onCount'> & { figures: DrawerFigures }) {
  const difference = Number(countedAmount) - figures.expected
  return (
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
        <KeyValueRow k="expense.difference" help="expense.difference" v={<Difference value={difference} />} />
        <DifferenceAdvice day={figures} difference={difference} />
      </div>
    </>
  )
}

/** Loads the figures of the cash drawer. If midnight passes during the count, they are still those of the day before. */
function useDrawerOfOneDay() {
  const currentDrawer = useShopQuery('/api/v1/expenses/day-close/preview')
  const { refetch } = currentDrawer
  const [day, setDay] = useState<Day>()
  useEffect(() => {
    // Load the figures again: the page may have been open since yesterday.
    void refetch().then(({ isSuccess, data }) => isSuccess && setDay(data.date))
  }, [refetch])
  const drawerOfDay = useShopQuery(day ? `/api/v1/expenses/day-close/preview?date=${day}` : null, {
    isTransient: true,
    staleTime: 0,
  })
  return drawerOfDay.data ? drawerOfDay : currentDrawer
}

/** Shows the difference without a sign, because the text says whether cash is missing or left over. */
function Difference({ value }: { value: number }) {
  const { pick } = useUiLanguage()
  return (
    <span className="whitespace-nowrap">
      <MoneyAmount value={value} /> {value !== 0 && pick(value < 0 ? 'expense.short' : 'expense.over')}
    </span>
  )
}

interface AdviceProps {
  day: Pick<DayClose, 'old_difference' | 'corrected_difference' | 'since_first_close'>
  difference: number
}

/** Says since when cash has been missing or left over, and how the user puts it right. */
function DifferenceAdvice({ day, difference }: AdviceProps) {
  const { corrected_difference: correctedDifference, since_first_close } = day
  const oldDifference = correctedDifference?.amount === difference ? correctedDifference : day.old_difference
  const isOld = Boolean(oldDifference && difference && oldDifference.amount < 0 === difference < 0)
  const drawer = useCashAccountsQuery().data?.find(({ kind }) => kind === 'cash')
  const mayBeOpeningCash = difference > 0 && since_first_close && drawer?.opening_balance === 0
  if (!isOld && !mayBeOpeningCash) return null
  return (
    <div className="space-y-2 pb-2">
      {isOld && (
        <Text
          text={withValues('expense.since', {
            amount: formatMoney(Math.min(Math.abs(oldDifference!.amount), Math.abs(difference))),
            day: formatDate(oldDifference!.since),
          })}
          size="sm"
          bold
        />
      )}
      {mayBeOpeningCash ? (
        <OpeningCashAdvice drawer={drawer} />
      ) : (
        <Text text={difference < 0 ? 'expense.addShort' : 'expense.addOver'} size="sm" tone="muted" />
      )}
    </div>
  )
}

/** Cash that was in the drawer before the shop used the app is no sale. Opens the form for the drawer's opening balance. */
function OpeningCashAdvice({ drawer }: { drawer: CashAccount }) {
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')
  const [isFormOpen, setFormOpen] = useState(false)
  return (
    <>
      <Text text="expense.addOpening" size="sm" tone="muted" />
      {isOwner ? (
        <Button
          type="button"
          variant="secondary"
          size="md"
          full
          text="cash.setOpening"
          onClick={() => setFormOpen(true)}
        />
      ) : (
        <Text text="cash.ownerSets" size="sm" tone="muted" />
      )}
      {isFormOpen && <EditAccountSheet account={drawer} onClose={() => setFormOpen(false)} />}
    </>
  )
}

/** Shows the result of the count. A difference is highlighted. */
export function DayClosed({ day }: { day: DayClose }) {
  const { counted, difference } = day
  const { pick } = useUiLanguage()
  return (
    <DonePanel
      title="expense.dayClosed"
      tone={difference ? 'gold' : 'ok'}
      figure={formatMoney(counted)}
      note={
        <>
          {pick('expense.difference')}: <Difference value={difference} />
          <DifferenceAdvice day={day} difference={difference} />
        </>
      }
    />
  )
}
