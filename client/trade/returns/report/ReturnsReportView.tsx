/*
 * Shows the returns of a period: tabs for the two directions, totals, groups by reason and by
 * user, and the list itself. One response holds both directions, so a change of tab selects
 * another part of the loaded report and sends no request. `ReturnRows` also works without the
 * report, for a single return. It holds the ids of the opened and the voided return, while the
 * rows report taps and deletions to it through callbacks. `show_cost` from the server decides
 * whether the profit figures appear.
 */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { ReturnKind, ReturnRecord, ReturnsReport } from '../../../../contract/trade/returns.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { BillActions } from '../../../foundation/corrections/index.ts'
import { formatDate, formatReportMoney } from '../../../foundation/format/index.ts'
import {
  Badge,
  BottomSheet,
  Button,
  Column,
  Columns,
  DotSeparated,
  EmptyNote,
  Figure,
  Figures,
  KeyValueRow,
  ListRow,
  LoadState,
  Notice,
  Section,
  Tabs,
  Text,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { type TextValue, withValues } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { returnReasonText } from '../returnReasons.tsx'
import { ReturnDetail } from './ReturnDetail.tsx'
import { returnTexts } from './returnTexts.ts'

/**
 * The template type admits these two addresses, with or without a query string. Another address
 * does not compile.
 */
interface Props {
  path: `/api/v1/${'returns/report' | 'shop-audit/returns'}${'' | `?${string}`}`
}

/** The returns of a period, from customers and to sellers. The returns page and the shop audit use it with their own periods. */
export function ReturnsReportView({ path }: Props) {
  const { data: report, error, refetch } = useShopQuery(path)
  // The tab is kept here and not in the address, so it starts at returns from customers whenever
  // the view is mounted.
  const [kind, setKind] = useState<ReturnKind>('sale')
  if (!report) return <LoadState error={error} retry={refetch} />

  // The tab counts below read `report.sale` and `report.purchase` directly, because this part
  // covers the selected direction alone.
  const { totals, rows, by_reason, by_user } = report[kind]
  return (
    <div className="space-y-4">
      <Tabs<ReturnKind>
        options={[
          { value: 'sale', text: 'ret.fromCustomers', count: report.sale.totals.count },
          { value: 'purchase', text: 'ret.toSuppliers', count: report.purchase.totals.count },
        ]}
        value={kind}
        onChange={setKind}
      />
      <ReturnFigures kind={kind} totals={totals} showsCost={report.show_cost} />
      {rows.length > 0 && (
        <Columns>
          <ReturnGroups
            title="ret.why"
            groups={by_reason.map((group) => ({ ...group, text: returnReasonText(group.key) }))}
          />
          <ReturnGroups
            title="ret.who"
            groups={by_user.map((group) => ({ ...group, text: { en: group.name || '—' } }))}
          />
        </Columns>
      )}
      <ReturnRows rows={rows} showsCost={report.show_cost} />
    </div>
  )
}

/**
 * `showsCost` is handed on to the detail sheet; the rows themselves show no profit. `empty`
 * replaces the standard text if there are no rows.
 */
interface RowsProps {
  rows: ReturnRecord[]
  showsCost: boolean
  empty?: TextValue
}

/** A list of returns. The user can open and delete each of them. */
export function ReturnRows({ rows, showsCost, empty = 'ret.none' }: RowsProps) {
  // The id is stored, not the record. After a refetch the sheet therefore shows the new data, and
  // it disappears if the return is no longer among the rows.
  const [openedReturnId, setOpenedReturnId] = useState<string>()
  // This outlives the deleted row. The notice is rendered outside the list, so it stays visible
  // even if the last row goes and the empty text takes its place.
  const [voidedReturnId, setVoidedReturnId] = useState<string>()
  const openedReturn = rows.find((row) => row.id === openedReturnId)
  const closeSheet = () => setOpenedReturnId(undefined)
  return (
    <>
      {voidedReturnId && <VoidedReturnNotice id={voidedReturnId} />}
      {rows.length > 0 ? (
        <Section title="ret.list" help="ret.page">
          <VirtualRows rows={rows} keyOf={(row) => row.id}>
            {(row) => (
              <ReturnRow
                row={row}
                onOpen={() => setOpenedReturnId(row.id)}
                onVoided={() => setVoidedReturnId(row.id)}
              />
            )}
          </VirtualRows>
        </Section>
      ) : (
        <EmptyNote text={empty} />
      )}
      {openedReturn && (
        <BottomSheet open onClose={closeSheet} title={{ en: openedReturn.no }}>
          <ReturnDetail record={openedReturn} showsCost={showsCost} onSaved={closeSheet} />
        </BottomSheet>
      )}
    </>
  )
}

interface ReturnFiguresProps {
  kind: ReturnKind
  totals: ReturnsReport[ReturnKind]['totals']
  showsCost: boolean
}

/**
 * The figures depend on direction and on `showsCost`. The amount kept is good for the shop in a
 * customer's return (`ok`) but a loss in a return to a seller (`payable`), and has no tone if it
 * is zero. Resold phones, exchanges and warranty cases are shown for customers' returns alone. The
 * rate line also needs at least one sold phone, as a rate of nothing sold has no meaning.
 */
function ReturnFigures({ kind, totals, showsCost }: ReturnFiguresProps) {
  const { pick } = useUiLanguage()
  const isSale = kind === 'sale'
  // `net` may be absent, and then counts as 0. The sign is written separately from the amount:
  // −1500 becomes "− " followed by the formatted 1500, with the tone `payable`. A positive value
  // gets `receivable`, and zero gets no tone.
  const { net: profitEffect = 0 } = totals
  const rateValues = { sold: totals.phones_sold, n: totals.phones, pct: totals.rate_pct ?? 0 }
  return (
    <>
      <Figures columns={5}>
        <Figure
          label="ret.t.count"
          value={String(totals.count)}
          note={`${totals.phones} ${pick('ret.t.phones', totals.phones)}`}
        />
        <Figure label="ret.t.amount" value={formatReportMoney(totals.amount)} />
        <Figure label={returnTexts[kind].refund} value={formatReportMoney(totals.refund)} />
        <Figure
          label={returnTexts[kind].kept}
          value={formatReportMoney(totals.kept)}
          tone={!totals.kept ? undefined : isSale ? 'ok' : 'payable'}
        />
        <Figure label="ret.t.toKhata" value={formatReportMoney(totals.to_khata)} />
        {showsCost && isSale && (
          <Figure label="ret.t.undone" value={formatReportMoney(totals.profit_undone)} />
        )}
        {showsCost && (
          <Figure
            label="ret.t.net"
            help="ret.net"
            value={`${profitEffect < 0 ? '− ' : ''}${formatReportMoney(Math.abs(profitEffect))}`}
            tone={profitEffect > 0 ? 'receivable' : profitEffect < 0 ? 'payable' : undefined}
          />
        )}
        {isSale && (
          <>
            <Figure label="ret.t.another" value={String(totals.took_another)} />
            <Figure label="ret.t.again" value={String(totals.sold_again)} />
            <Figure label="ret.t.warranty" value={String(totals.in_warranty)} />
          </>
        )}
        {totals.voided > 0 && <Figure label="ret.t.voided" value={String(totals.voided)} />}
      </Figures>
      {isSale && totals.phones_sold > 0 && <Text text={withValues('ret.t.rate', rateValues)} tone="muted" />}
    </>
  )
}

/**
 * The common shape of both groupings. For reasons, `key` is null if none was given; for users, the
 * text falls back to a dash if the name is empty. `amount` may be missing and is passed to the
 * formatter as it is.
 */
interface Group {
  key: string | null
  text: TextValue
  count: number
  amount?: number | undefined
}

const ReturnGroups = ({ title, groups }: { title: TextValue; groups: Group[] }) => (
  <Column>
    <Section title={title}>
      <div className="card px-4 py-2">
        {groups.map(({ key, text, count, amount }) => (
          <KeyValueRow
            key={key}
            k={text}
            v={<span className="number whitespace-nowrap">{`${count} · ${formatReportMoney(amount)}`}</span>}
          />
        ))}
      </div>
    </Section>
  </Column>
)

/**
 * One line of the list. The amount kept is wrapped in `Boolean`, because React would print a bare
 * 0 on the page. Its label depends on the direction of the row itself, so a single return needs no
 * tab to be shown correctly.
 */
function ReturnRow({
  row,
  onOpen,
  onVoided,
}: {
  row: ReturnRecord
  onOpen: () => void
  onVoided: () => void
}) {
  const { pick, dir, cls } = useUiLanguage()
  // Other roles get no delete action. The hook is called here, before the JSX, so that it runs on
  // every render. The action's `kind` is built from the row: `sale` gives `saleReturn`, `purchase`
  // gives `purchaseReturn`.
  const mayVoid = useIsOwnerOrManager()
  return (
    <ListRow
      wrap
      title={row.items.map((item) => item.label).join(', ')}
      sub={
        <span dir={dir} className="flex flex-wrap items-center gap-1.5">
          <span>
            <DotSeparated>
              {row.party_name}
              <span className="number whitespace-nowrap">{row.no}</span>
              <span className="number whitespace-nowrap">{formatDate(row.date)}</span>
            </DotSeparated>
          </span>
          <Badge
            text={returnReasonText(row.reason_code)}
            tone={row.reason_code === 'fault' ? 'gold' : 'muted'}
          />
          {row.another_bill && <Badge text="ret.t.another" tone="ok" />}
        </span>
      }
      right={
        <span className="flex flex-col items-end">
          <span className="number font-bold">{formatReportMoney(row.amount)}</span>
          {Boolean(row.kept) && (
            <span className={`max-w-28 text-end text-muted ${cls('sm')}`}>
              {pick(row.kind === 'sale' ? 'counter.cut' : 'pret.cutLine')}{' '}
              <span className="number whitespace-nowrap">{formatReportMoney(row.kept)}</span>
            </span>
          )}
        </span>
      }
      onClick={onOpen}
      actions={
        mayVoid && (
          <BillActions
            kind={`${row.kind}Return`}
            id={row.id}
            no={row.no}
            canDelete
            previewUrl={`/api/v1/returns/${row.id}/void-preview`}
            onDone={onVoided}
          />
        )
      }
    />
  )
}

/**
 * Offers the next step after a deletion. The first button passes the id of the deleted return as
 * `corrects`, which the return wizard sends on as `replaces_id`. The second opens the purchases
 * without an id.
 */
function VoidedReturnNotice({ id }: { id: string }) {
  const navigate = useNavigate()
  return (
    <Notice tone="ok" title="ret.after.undone">
      <div className="flex flex-wrap gap-2">
        <Button
          size="md"
          variant="secondary"
          text="ret.after.sale"
          onClick={() => navigate(`/return/new?corrects=${id}`)}
        />
        <Button
          size="md"
          variant="secondary"
          text="ret.after.purchase"
          onClick={() => navigate('/purchases')}
        />
      </div>
    </Notice>
  )
}
