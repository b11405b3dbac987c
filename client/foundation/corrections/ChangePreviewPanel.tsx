import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ChangePreview } from '../../../contract/corrections.ts'
import { translateAccountName } from '../../../contract/money/account-names.ts'
import type { TextKey } from '../../texts/index.ts'
import { formatDate, formatWhole, withCurrency } from '../format/index.ts'
import { DotSeparated, ErrorNote, KeyValueRow, LoadingRows, MoneyAmount, Text } from '../kit/index.ts'
import { buildTextKey, fillIn, type TextValue, translator } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { blockerText } from './DeleteBlockers.tsx'

interface Props {
  pv?: ChangePreview
  loading?: boolean
  error?: unknown
  /** True if the records have changed since the user saw the first preview, so that this is a new one. */
  changed?: boolean
}

/** Shows what a return, an edit or a deletion would change. If `preview.undo` is true, the user is about to delete a return. */
export function ChangePreviewPanel({ pv: preview, loading, error, changed: isNewPreview }: Props) {
  const { pick, cls, dir } = useUiLanguage()
  if (!preview && loading) {
    return (
      <div data-testid="pv-loading">
        <Text text="ret.pv.loading" size="sm" tone="muted" />
        <LoadingRows />
      </div>
    )
  }
  if (!preview) return <ErrorNote error={error} />
  if (preview.ok === false) return <BlockedChange preview={preview} />

  const no = preview.original?.no ?? ''
  return (
    <div dir={dir} data-testid="return-preview" className={`space-y-3 ${cls('md')}`}>
      {isNewPreview && (
        <Note testid="pv-changed" isWarning>
          {pick('ret.pv.changed')}
        </Note>
      )}
      {preview.undo && <Note testid="pv-undo-note">{fillIn(pick('ret.pv.undoNote'), { no })}</Note>}
      {preview.replaces && <Note testid="pv-replace-note">{fillIn(pick('ret.pv.replaceNote'), { no })}</Note>}
      <OriginalBill preview={preview} />
      <ImpactList preview={preview} />
      <LedgerChanges preview={preview} />
    </div>
  )
}

const formatAmount = (amount: number) => withCurrency(formatWhole(amount))

function Note({ testid, isWarning, children }: { testid: string; isWarning?: boolean; children: ReactNode }) {
  return (
    <p
      data-testid={testid}
      className={`rounded-control border px-4 py-2.5 font-semibold ${isWarning ? 'border-gold/50 bg-gold-tint' : 'border-line bg-ground'}`}
    >
      {children}
    </p>
  )
}

function BlockedChange({ preview }: { preview: ChangePreview }) {
  const { cls, dir } = useUiLanguage()
  return (
    <div
      role="alert"
      dir={dir}
      data-testid="pv-blocked"
      className={`space-y-1.5 rounded-control border border-gold/50 bg-gold-tint px-4 py-3 ${cls('md')}`}
    >
      <div className="flex items-center gap-2">
        <TriangleAlert size={18} className="shrink-0 text-gold" />
        {/* The second title means "This cannot go back to the seller". */}
        <Text text={preview.undo || preview.kind === 'sale' ? 'delchk.title' : 'ret.pv.wrongKind'} bold />
      </div>
      {/* The texts under `undo` are about deleting a document, those under `back` about returning goods. */}
      {preview.blockers?.map((blocker, i) => (
        <p key={i} data-testid={`pv-blocker-${blocker.code}`}>
          {blockerText(blocker, preview.undo ? ['undo'] : ['back'])}
        </p>
      ))}
    </div>
  )
}

function OriginalBill({ preview: { original = {}, undo, devices = [] } }: { preview: ChangePreview }) {
  const { pick } = useUiLanguage()
  return (
    <div data-testid="pv-original" className="space-y-2 rounded-card border border-line bg-surface px-4 py-3">
      <p className="text-muted">
        {pick('ret.pv.original')}{' '}
        <DotSeparated>
          <span className="number font-semibold text-ink">{original.bill_no}</span>
          {original.bill_date && <span className="number">{formatDate(original.bill_date)}</span>}
          {original.party_name}
        </DotSeparated>
      </p>
      {original.items?.map(({ label, imei, sold_for, cost }, i) => (
        <BillLine key={i} label={label} imei={imei} price={sold_for}>
          {cost != null && (
            <span data-testid="pv-cost">
              {pick('ret.cf.cost')} <span className="number">{formatAmount(cost)}</span>
            </span>
          )}
        </BillLine>
      ))}
      {undo &&
        devices.map(({ device_id, label, imei }) => <BillLine key={device_id} label={label} imei={imei} />)}
    </div>
  )
}

interface BillLineProps {
  label: string
  imei?: string | null
  price?: number | null
  children?: ReactNode
}

const BillLine = ({ label, imei, price, children }: BillLineProps) => (
  <div>
    <div className="flex items-baseline gap-3">
      <span className="min-w-0 flex-1 one-line font-bold">
        <bdi>{label}</bdi>
      </span>
      {price != null && <span className="number font-semibold">{formatAmount(price)}</span>}
    </div>
    <div className="flex flex-wrap justify-between gap-x-3 text-muted">
      {imei && <span className="number">{imei}</span>}
      {children}
    </div>
  </div>
)

function ImpactList({ preview }: { preview: ChangePreview }) {
  const { ur, pick } = useUiLanguage()
  const { cash = [], khata = [], kept: cut = 0 } = preview
  const stockChange = findMainStockChange(preview)
  const describeBalance = (amount: number) =>
    amount === 0
      ? pick('ret.pv.clear')
      : fillIn(pick(amount > 0 ? 'ret.pv.owes' : 'ret.pv.weOwe'), { n: formatAmount(amount) })

  return (
    <div className="space-y-1.5">
      <Text text="ret.pv.will" bold />
      <ul data-testid="pv-impact" className="list-disc space-y-1 ps-5 marker:text-muted">
        {stockChange && (
          <li data-testid="pv-stock">{fillIn(pick(stockChange.text), { n: stockChange.count })}</li>
        )}
        {cash.length === 0 && <li data-testid="pv-cash">{pick('ret.pv.cashNone')}</li>}
        {cash.map(({ change, account }, i) => (
          <li key={i} data-testid={i === 0 ? 'pv-cash' : `pv-cash-${i}`}>
            {fillIn(pick(change < 0 ? 'ret.pv.cashOut' : 'ret.pv.cashIn'), {
              n: formatAmount(change),
              acc: pick(translateAccountName(account)),
            })}
          </li>
        ))}
        {!preview.undo && cut >= 1 && (
          <li data-testid="pv-kept">
            {fillIn(pick(preview.kind === 'sale' ? 'ret.pv.kept' : 'ret.pv.keptSupplier'), {
              n: formatAmount(cut),
            })}
          </li>
        )}
        {khata
          .filter(({ before, after }) => before !== after || after !== 0)
          .map(({ party_id, name, before, after }) => (
            <li key={party_id} data-testid="pv-khata">
              {fillIn(pick('ret.pv.khata'), { name })} {describeBalance(before)} {ur ? '←' : '→'}{' '}
              <b>{describeBalance(after)}</b>
            </li>
          ))}
      </ul>
    </div>
  )
}

/** Returns the most important change of the stock. */
function findMainStockChange({
  devices = [],
  stock_count = 0,
}: ChangePreview): { text: TextKey; count: number } | undefined {
  const countChangedTo = (status: string) =>
    devices.filter(({ before, after }) => after === status && before !== status).length
  const soldCount = countChangedTo('sold')
  if (soldCount) return { text: 'ret.pv.stockSold', count: soldCount }
  const faultyCount = countChangedTo('faulty')
  // Faulty units also come back into stock, but they are sold as faulty, so they have a text of their own.
  if (faultyCount) return { text: 'ret.pv.stockFaulty', count: faultyCount }
  if (stock_count > 0) return { text: 'ret.pv.stockIn', count: stock_count }
  if (stock_count < 0) return { text: 'ret.pv.stockOut', count: -stock_count }
}

/** The changes in the ledger. The server sends them only to users who may see profit. */
function LedgerChanges({ preview }: { preview: ChangePreview }) {
  const { pick } = useUiLanguage()
  if (preview.profit == null) return null
  const rows: [TextKey, number | undefined, string][] = [
    ['ret.pv.stockValue', preview.stock_value, 'pv-stock-value'],
    ['ret.pv.salesReturn', preview.sales_change, 'pv-sales'],
    ['ret.pv.cogs', preview.cogs_reversed, 'pv-cogs'],
    ['ret.pv.income', preview.retained_income, 'pv-income'],
  ]
  return (
    <div data-testid="pv-books" className="rounded-card border border-line bg-surface px-4 py-3">
      <Text text="ret.pv.books" size="sm" tone="muted" bold />
      {rows.map(
        ([text, amount, testid]) =>
          Boolean(amount) && (
            <div key={testid} data-testid={testid}>
              <KeyValueRow
                k={text}
                v={<span className="number">{`${amount! < 0 ? '−' : '+'} ${formatAmount(amount!)}`}</span>}
              />
            </div>
          ),
      )}
      <div data-testid="pv-profit">
        <KeyValueRow k="ret.pv.profit" v={<MoneyAmount value={preview.profit} size="sm" signed />} />
      </div>
      {Boolean(preview.journal?.length) && (
        <details className="mt-1 border-t border-line pt-2">
          <summary className="min-h-8 cursor-pointer text-muted">
            {pick('ret.pv.journal')}
            {preview.balanced && ` · ${pick('ret.pv.balanced')}`}
          </summary>
          <JournalTable lines={preview.journal!} />
        </details>
      )}
    </div>
  )
}

const decimalsFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 3 })

/** Returns the name of a ledger account. Removes the party's id, which is part of the account of a khata. */
function ledgerAccountName(account: string): TextValue {
  const name = account.replace(/^expense:|:[0-9a-f-]{36}$/gi, '')
  const builtInName = buildTextKey('books.line.', name)
  return translator.has(builtInName) ? builtInName : translateAccountName(name)
}

function JournalTable({ lines }: { lines: NonNullable<ChangePreview['journal']> }) {
  const { pick } = useUiLanguage()
  const formatCell = (amount: number) => (Number(amount) ? decimalsFormat.format(amount) : '')
  return (
    <table dir="ltr" data-testid="pv-journal" className="w-full font-sans text-xs">
      <tbody>
        {lines.map(({ account, debit, credit }, i) => (
          <tr key={i} className="align-top">
            <td className="py-1 pe-2">{pick(ledgerAccountName(account))}</td>
            <td className="number py-1 pe-2 text-end">{formatCell(debit)}</td>
            <td className="number py-1 text-end">{formatCell(credit)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}
