/*
 * Lets the user choose an account from the chart of accounts and read its entries for a period.
 * The `account` parameter in the URL decides which of the two is shown, so an account can be
 * linked to directly, as the trial balance does. `GeneralLedgerPage` owns this parameter and the
 * period, and `AccountLedger` owns the number of entries to load. More entries are loaded by
 * raising that number, not by fetching a second page.
 */
import { useState } from 'react'
import { useSearchParams } from 'react-router'
import { accountKinds, maxLedgerRows } from '../../../contract/money/books.ts'
import type { LedgerRow } from '../../../contract/reports/books.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatDate, formatWithMinus, withCurrency } from '../../foundation/format/index.ts'
import {
  Badge,
  Button,
  CardList,
  Figure,
  Figures,
  ListRow,
  LoadState,
  Notice,
  PageHeader,
  Section,
  Text,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { usePeriodFromUrl } from '../../foundation/periodFromUrl.ts'
import {
  type DateRange,
  PeriodPicker,
  rangeOfPreset,
  rangeQuery,
  useCurrentPeriodState,
} from '../../foundation/periods.tsx'
import { buildTextKey, translator, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { accountLabel, InlineNumber, RowFigure } from './figures.tsx'

/**
 * These two accounts gather the khatas of many people. They are recognised by their key, and their
 * headings don't use the name that the server sends.
 */
const isPartyAccount = (key: string) => key === 'receivable' || key === 'payable'

/** Lists all accounts, or with `?account=` every entry of one account. */
export function GeneralLedgerPage() {
  const [params, setParams] = useSearchParams()
  // The period lives here and not in `AccountLedger`, so it stays the same when the user goes back
  // to the chart and opens another account. It starts with the period from the URL, or with the
  // month if there is none.
  const [range, setRange] = useCurrentPeriodState(useState(usePeriodFromUrl() ?? rangeOfPreset('month')))
  const accountKey = params.get('account')
  // Changes a copy, so that the other parameters are kept and the object held by the router isn't
  // altered. Setting the parameters adds a history entry, so the browser's back button leads from
  // an account to the chart.
  const selectAccount = (key: string | null) => {
    const nextParams = new URLSearchParams(params)
    if (key) nextParams.set('account', key)
    else nextParams.delete('account')
    setParams(nextParams)
  }
  // The `key` makes React start afresh for another account. Otherwise a limit of 300 reached in
  // one account would carry over to the next, which should begin with 100.
  return accountKey ? (
    <AccountLedger
      key={accountKey}
      account={accountKey}
      range={range}
      onRangeChange={setRange}
      onLeave={() => selectAccount(null)}
    />
  ) : (
    <ChartOfAccounts onChoose={selectAccount} />
  )
}

function ChartOfAccounts({ onChoose }: { onChoose: (key: string) => void }) {
  const { pick } = useUiLanguage()
  const { data, error, refetch } = useShopQuery('/api/v1/reports/chart-of-accounts')
  // The title and the hint are there at once. Until the data arrives, the groups yield nothing and
  // the loading or error state stands in their place.
  return (
    <div className="space-y-4">
      <div>
        <PageHeader title="gl.chart" help="gl.page" />
        <Text text="gl.chartHint" tone="muted" />
      </div>
      {!data && <LoadState error={error} retry={refetch} />}
      <div className="gap-6 *:mb-4 *:break-inside-avoid wide:columns-2">
        {accountKinds.map((kind) => {
          // The groups follow the order of `accountKinds`, and the accounts within a group keep
          // the order of the answer. An account of a kind that isn't in that list would not
          // appear.
          const accounts = data?.filter((account) => account.kind === kind)
          // Covers both missing data and a kind without accounts, so no heading stands above an
          // empty card.
          if (!accounts?.length) return null
          return (
            <Section key={kind} title={`gl.kind.${kind}`}>
              <CardList>
                {accounts.map(({ key, balance, ...account }) => (
                  <ListRow
                    key={key}
                    wrap
                    // The two accounts for all khatas always have their built-in names.
                    title={pick(accountLabel(isPartyAccount(key) ? { key } : { key, ...account }))}
                    right={<RowFigure>{formatWithMinus(balance)}</RowFigure>}
                    onClick={() => onChoose(key)}
                  />
                ))}
              </CardList>
            </Section>
          )
        })}
      </div>
    </div>
  )
}

interface LedgerProps {
  account: string
  range: DateRange
  /**
   * The parent stores the period, so a change takes effect only once it comes back as `range`.
   */
  onRangeChange: (range: DateRange) => void
  onLeave: () => void
}

/**
 * Serves as the first limit and as the step by which it grows: 100, 200, 300.
 */
const rowsPerPage = 100

function AccountLedger({ account, range, onRangeChange, onLeave }: LedgerProps) {
  // Decides only whether the export buttons are offered. The entries themselves are shown either
  // way.
  const mayManage = useIsOwnerOrManager()
  const [limit, setLimit] = useState(rowsPerPage)
  // Screen and export share the account and the period, so the exported file covers the same
  // selection. The limit is added for the screen alone, which keeps the export independent of how
  // many entries have been loaded. `as const` preserves the template literal type, which would
  // otherwise widen to `string`.
  const accountQuery = `account=${encodeURIComponent(account)}&${rangeQuery(range)}` as const
  // Each request starts from the first entry again: after 100 entries, the next one asks for 200
  // and its answer replaces the earlier rows. Nothing has to be joined, and an entry can't appear
  // twice because of a shifted page.
  const ledgerQuery = useShopQuery(
    `/api/v1/reports/general-ledger?${accountQuery}&limit=${limit}`,
    // While more entries load, keep showing the present ones, so that the page doesn't lose its scroll position.
    { search: limit > rowsPerPage },
  )
  const ledgerPage = ledgerQuery.data
  // The export is named after the part of the account key before the first colon, so `bank:7`
  // would give `general-ledger-bank`. The button for more entries stays while fewer rows are
  // loaded than exist and than the maximum permits. With 250 entries and a maximum no lower than
  // that, it is there after 100 and 200 rows and gone after 250.
  return (
    <div className="space-y-3">
      <PageHeader
        title="gl.title"
        help="gl.page"
        right={
          mayManage && (
            <ExportButtons
              path={`/api/v1/exports/general-ledger?${accountQuery}`}
              name={`general-ledger-${account.split(':')[0]}`}
            />
          )
        }
      />
      <div className="flex items-center justify-between gap-3">
        <div className="min-w-0">
          {ledgerPage && (
            <h2>
              <Text
                text={isPartyAccount(account) ? 'gl.people' : accountLabel(ledgerPage.account)}
                size="xl"
                bold
              />
            </h2>
          )}
        </div>
        <Button
          type="button"
          variant="secondary"
          size="sm"
          text="gl.change"
          className="shrink-0"
          onClick={onLeave}
        />
      </div>
      <PeriodPicker
        size="sm"
        value={range}
        onChange={(newRange) => {
          // Must accompany each change of the period. React applies both updates in one render, so
          // a single request goes out with the new period and a limit of 100. With a higher limit
          // left in place, the rows of the old period would stay on screen under the new one while
          // loading.
          setLimit(rowsPerPage)
          onRangeChange(newRange)
        }}
      />
      {ledgerPage ? (
        <>
          <Figures>
            {(['opening', 'debit', 'credit', 'closing'] as const).map((field) => (
              <Figure
                key={field}
                label={`gl.${field}`}
                value={withCurrency(formatWithMinus(ledgerPage[field]))}
              />
            ))}
          </Figures>
          {ledgerPage.truncated && <Notice title="gl.tooMany" />}
          <VirtualRows rows={ledgerPage.rows} keyOf={(_, index) => index} empty="gl.none">
            {(row) => <LedgerEntryRow row={row} />}
          </VirtualRows>
          <div className="flex items-center justify-between gap-3">
            <Text
              text={withValues('gl.rows', { n: ledgerPage.rows.length, t: ledgerPage.count })}
              tone="muted"
            />
            {ledgerPage.rows.length < Math.min(ledgerPage.count, maxLedgerRows) && (
              <Button
                type="button"
                variant="secondary"
                size="sm"
                text="gl.more"
                loading={ledgerQuery.isPlaceholderData}
                onClick={() => setLimit(limit + rowsPerPage)}
              />
            )}
          </div>
        </>
      ) : (
        <LoadState error={ledgerQuery.error} retry={ledgerQuery.refetch} />
      )}
    </div>
  )
}

function LedgerEntryRow({ row }: { row: LedgerRow }) {
  const { pick, cls } = useUiLanguage()
  // A type without a translation is shown by its raw name with spaces, so `stock_count` would read
  // `stock count`. A new type from the server thus remains readable before it has a text.
  const typeLabel = buildTextKey('gl.type.', row.type)
  // An entry counts as a debit if its debit isn't 0, and as a credit otherwise: a debit of 0 and a
  // credit of 750 give the credit label and 750. The number below it is the balance. A reversed
  // entry stays in the list, but muted and with a badge. Missing names and memos are filtered out
  // before the dots are added, so no dot stands alone. `bdi` keeps names in another script from
  // reordering the text around them.
  return (
    <ListRow
      wrap
      title={
        <span className={row.reversed ? 'text-muted' : ''}>
          {translator.has(typeLabel) ? pick(typeLabel) : row.type.replaceAll('_', ' ')}{' '}
          {row.no && <InlineNumber className="text-xs font-normal text-muted">{row.no}</InlineNumber>}{' '}
          {row.reversed && <Badge text="gl.deleted" />}
        </span>
      }
      sub={
        <>
          <InlineNumber>{formatDate(row.date)}</InlineNumber>
          {[row.party_name, row.memo && pick({ en: row.memo, ur: row.memo_ur ?? row.memo })]
            .filter(Boolean)
            .map((text, index) => (
              <span key={index}>
                {' · '}
                <bdi>{text}</bdi>
              </span>
            ))}
        </>
      }
      right={
        <span className={`flex flex-col items-end ${row.reversed ? 'text-muted' : ''}`}>
          <span>
            <span className={`text-muted ${cls('sm')}`}>{pick(row.debit ? 'gl.debit' : 'gl.credit')}</span>{' '}
            <RowFigure>{formatWithMinus(row.debit || row.credit)}</RowFigure>
          </span>
          <InlineNumber className="text-xs text-muted">{formatWithMinus(row.balance)}</InlineNumber>
        </span>
      }
    />
  )
}
