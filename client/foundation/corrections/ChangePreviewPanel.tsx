import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ChangePreview } from '../../../contract/corrections.ts'
import { translateAccountName } from '../../../contract/ledger/account-names.ts'
import type { TextKey } from '../../texts/index.ts'
import { formatDate, formatWhole, withCurrency } from '../format/index.ts'
import { ErrorNote, Facts, KeyValueRow, LoadingRows, MoneyAmount, Text } from '../kit/index.ts'
import { builtInAccountName } from '../text/builtInAccount.ts'
import { fillIn, type TextValue, translator } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { describeBlockers } from './DeleteBlockers.tsx'

interface Props {
  pv?: ChangePreview
  loading?: boolean
  error?: unknown
  /** True if the records have changed since the user saw the first preview, so that this is a new one. */
  changed?: boolean
}

export function ChangePreviewPanel({ pv, loading, error, changed }: Props) {
  const { pick, cls, dir } = useUiLanguage()
  if (!pv && loading) {
    return (
      <div data-testid="pv-loading">
        <Text text="ret.pv.loading" size="sm" tone="muted" />
        <LoadingRows />
      </div>
    )
  }
  if (!pv) return <ErrorNote error={error} />
  if (pv.ok === false) return <Blocked pv={pv} />

  const no = pv.original?.no ?? ''
  return (
    <div dir={dir} data-testid="return-preview" className={`space-y-3 ${cls('md')}`}>
      {changed && (
        <Note testid="pv-changed" gold>
          {pick('ret.pv.changed')}
        </Note>
      )}
      {pv.undo && <Note testid="pv-undo-note">{fillIn(pick('ret.pv.undoNote'), { no })}</Note>}
      {pv.replaces && <Note testid="pv-replace-note">{fillIn(pick('ret.pv.replaceNote'), { no })}</Note>}
      <OriginalBill pv={pv} />
      <Impact pv={pv} />
      <Books pv={pv} />
    </div>
  )
}

const money = (amount: number) => withCurrency(formatWhole(amount))

function Note({ testid, gold, children }: { testid: string; gold?: boolean; children: ReactNode }) {
  return (
    <p
      data-testid={testid}
      className={`rounded-control border px-4 py-2.5 font-semibold ${gold ? 'border-gold/50 bg-gold-tint' : 'border-line bg-ground'}`}
    >
      {children}
    </p>
  )
}

function Blocked({ pv }: { pv: ChangePreview }) {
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
        <Text text={pv.undo || pv.kind === 'sale' ? 'delchk.title' : 'ret.pv.wrongKind'} bold />
      </div>
      {describeBlockers(pv.blockers ?? [], pv.undo ? ['undo'] : ['back']).map(({ blocker, text }, i) => (
        <p key={i} data-testid={`pv-blocker-${blocker.code}`}>
          {text}
        </p>
      ))}
    </div>
  )
}

function OriginalBill({ pv: { original = {}, undo, devices = [] } }: { pv: ChangePreview }) {
  const { pick } = useUiLanguage()
  return (
    <div data-testid="pv-original" className="space-y-2 rounded-card border border-line bg-surface px-4 py-3">
      <p className="text-muted">
        {pick('ret.pv.original')}{' '}
        <Facts>
          <span className="number font-semibold text-ink">{original.bill_no}</span>
          {original.bill_date && <span className="number">{formatDate(original.bill_date)}</span>}
          {original.party_name}
        </Facts>
      </p>
      {original.items?.map(({ label, imei, sold_for, cost }, i) => (
        <Item key={i} label={label} imei={imei} price={sold_for}>
          {cost != null && (
            <span data-testid="pv-cost">
              {pick('ret.cf.cost')} <span className="number">{money(cost)}</span>
            </span>
          )}
        </Item>
      ))}
      {undo &&
        devices.map(({ device_id, label, imei }) => <Item key={device_id} label={label} imei={imei} />)}
    </div>
  )
}

interface ItemProps {
  label: string
  imei?: string | null
  price?: number | null
  children?: ReactNode
}

const Item = ({ label, imei, price, children }: ItemProps) => (
  <div>
    <div className="flex items-baseline gap-3">
      <span className="min-w-0 flex-1 one-line font-bold">
        <bdi>{label}</bdi>
      </span>
      {price != null && <span className="number font-semibold">{money(price)}</span>}
    </div>
    <div className="flex flex-wrap justify-between gap-x-3 text-muted">
      {imei && <span className="number">{imei}</span>}
      {children}
    </div>
  </div>
)

function Impact({ pv }: { pv: ChangePreview }) {
  const { ur, pick } = useUiLanguage()
  const { cash = [], khata = [], kept = 0 } = pv
  const stock = stockChange(pv)
  const balance = (amount: number) =>
    amount === 0
      ? pick('ret.pv.clear')
      : fillIn(pick(amount > 0 ? 'ret.pv.owes' : 'ret.pv.weOwe'), { n: money(amount) })

  return (
    <div className="space-y-1.5">
      <Text text="ret.pv.will" bold />
      <ul data-testid="pv-impact" className="list-disc space-y-1 ps-5 marker:text-muted">
        {stock && <li data-testid="pv-stock">{fillIn(pick(stock.text), { n: stock.count })}</li>}
        {cash.length === 0 && <li data-testid="pv-cash">{pick('ret.pv.cashNone')}</li>}
        {cash.map(({ change, account }, i) => (
          <li key={i} data-testid={i === 0 ? 'pv-cash' : `pv-cash-${i}`}>
            {fillIn(pick(change < 0 ? 'ret.pv.cashOut' : 'ret.pv.cashIn'), {
              n: money(change),
              acc: pick(translateAccountName(account)),
            })}
          </li>
        ))}
        {!pv.undo && kept >= 1 && (
          <li data-testid="pv-kept">
            {fillIn(pick(pv.kind === 'sale' ? 'ret.pv.kept' : 'ret.pv.keptSupplier'), { n: money(kept) })}
          </li>
        )}
        {khata
          .filter(({ before, after }) => before !== after || after !== 0)
          .map(({ party_id, name, before, after }) => (
            <li key={party_id} data-testid="pv-khata">
              {fillIn(pick('ret.pv.khata'), { name })}: {balance(before)} {ur ? '←' : '→'}{' '}
              <b>{balance(after)}</b>
            </li>
          ))}
      </ul>
    </div>
  )
}

/** Returns the most important change of the stock. */
function stockChange({
  devices = [],
  stock_count = 0,
}: ChangePreview): { text: TextKey; count: number } | undefined {
  const becoming = (status: string) =>
    devices.filter(({ before, after }) => after === status && before !== status).length
  const sold = becoming('sold')
  if (sold) return { text: 'ret.pv.stockSold', count: sold }
  const faulty = becoming('faulty')
  // Faulty units also come back into stock, but they are sold as faulty, so they have a text of their own.
  if (faulty) return { text: 'ret.pv.stockAsFaulty', count: faulty }
  if (stock_count > 0) return { text: 'ret.pv.stockIn', count: stock_count }
  if (stock_count < 0) return { text: 'ret.pv.stockOut', count: -stock_count }
}

/** The changes in the ledger. The server sends them only to users who may see profit. */
function Books({ pv }: { pv: ChangePreview }) {
  const { pick } = useUiLanguage()
  if (pv.profit == null) return null
  const rows: [TextKey, number | undefined, string][] = [
    ['ret.pv.stockValue', pv.stock_value, 'pv-stock-value'],
    ['books.line.sales', pv.sales_change, 'pv-sales'],
    ['ret.pv.cogs', pv.cogs_reversed, 'pv-cogs'],
    ['ret.pv.income', pv.retained_income, 'pv-income'],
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
                v={<span className="number">{`${amount! < 0 ? '−' : '+'} ${money(amount!)}`}</span>}
              />
            </div>
          ),
      )}
      <div data-testid="pv-profit">
        <KeyValueRow k="ret.pv.profit" v={<MoneyAmount value={pv.profit} size="sm" signed />} />
      </div>
      {Boolean(pv.journal?.length) && (
        <details className="mt-1 border-t border-line pt-2">
          <summary className="min-h-8 cursor-pointer text-muted">
            {pick('ret.pv.journal')}
            {pv.balanced && ` · ${pick('ret.pv.balanced')}`}
          </summary>
          <Journal lines={pv.journal!} />
        </details>
      )}
    </div>
  )
}

const exact = new Intl.NumberFormat('en-US', { maximumFractionDigits: 3 })

/** Returns the name of a ledger account. Removes the party's id, which is part of the account of a khata. */
function lineName(account: string): TextValue {
  const name = account.replace(/^expense:|:[0-9a-f-]{36}$/gi, '')
  return translator.has(`books.line.${name}`) ? builtInAccountName(name) : translateAccountName(name)
}

function Journal({ lines }: { lines: NonNullable<ChangePreview['journal']> }) {
  const { pick } = useUiLanguage()
  const cell = (amount: number) => (Number(amount) ? exact.format(amount) : '')
  return (
    <table dir="ltr" data-testid="pv-journal" className="w-full font-sans text-xs">
      <tbody>
        {lines.map(({ account, debit, credit }, i) => (
          <tr key={i} className="align-top">
            <td className="py-1 pe-2">{pick(lineName(account))}</td>
            <td className="number py-1 pe-2 text-end">{cell(debit)}</td>
            <td className="number py-1 text-end">{cell(credit)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}
