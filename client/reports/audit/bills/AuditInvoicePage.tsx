import { FileText, TriangleAlert } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { AuditDocKind, AuditInvoices } from '../../../../contract/reports/audit-bills.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import {
  CardList,
  Columns,
  Figures,
  ListRow,
  LoadState,
  Section,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { withPeriod } from '../../../foundation/periodFromUrl.ts'
import { buildTextKey } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import type { TextKey } from '../../../texts/index.ts'
import {
  AuditFigureTile,
  AuditLayout,
  AuditMainFigure,
  DotSeparatedLines,
  formatReportMoney,
  InlineNumber,
  LabelledNumber,
  NameWithNumber,
  NoRows,
  NumberWithNoun,
  SectionDownload,
  TitleWithCount,
  useAuditPeriodState,
} from '../frame/index.ts'

/** `listPath`: the page that lists these documents. `documentPath`: the path to which the id of a single document is added. */
const documentKinds: Record<
  AuditDocKind,
  { help: HelpTerm; listPath: string; documentPath?: string; managersOnly?: true }
> = {
  sale: { help: 'audit.bills.k.sale', listPath: '/invoices?kind=sale', documentPath: '/sales' },
  purchase: {
    help: 'audit.bills.k.purchase',
    listPath: '/invoices?kind=purchase',
    documentPath: '/purchases',
    managersOnly: true,
  },
  payment_in: { help: 'audit.bills.k.paymentIn', listPath: '/payments' },
  payment_out: { help: 'audit.bills.k.paymentOut', listPath: '/payments', managersOnly: true },
  sale_return: {
    help: 'audit.bills.k.saleReturn',
    listPath: '/invoices?kind=return',
    documentPath: '/sales',
  },
  purchase_return: {
    help: 'audit.bills.k.purchaseReturn',
    listPath: '/invoices?kind=return',
    documentPath: '/purchases',
    managersOnly: true,
  },
}

const statusLabels: Record<string, TextKey> = {
  open: 'audit.trade.st.unpaid',
  partially_paid: 'audit.trade.st.partial',
  paid: 'audit.trade.st.paid',
  returned: 'audit.trade.st.returned',
}

/** Shows the documents of the period: how many there are, who entered them, and which were voided. */
export function AuditInvoicePage() {
  const { query } = useAuditPeriodState()
  const { data, error, refetch } = useShopQuery(`/api/v1/shop-audit/invoices?${query}`)
  return (
    <AuditLayout right={<SectionDownload sections={['invoices']} fileName="bills" />}>
      {data ? (
        <>
          <AuditMainFigure
            tone="khata"
            icon={<FileText size={20} />}
            label="audit.doc.documents"
            help="audit.bills"
            value={String(data.totals.documents)}
          />
          <DocumentKindTiles {...data} />
          <Columns>
            <Statuses {...data} />
            <Employees {...data} />
          </Columns>
          <VoidedList {...data} />
        </>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </AuditLayout>
  )
}

const VoidedCount = ({ count }: { count: number }) => (
  <span className="text-payable">
    <NumberWithNoun label="audit.doc.voided" value={count} />
  </span>
)

function DocumentKindTiles({ by_kind }: AuditInvoices) {
  const mayManage = useIsOwnerOrManager()
  const { period } = useAuditPeriodState()
  const toListPath = (path: string) =>
    period.preset === 'custom' && path !== '/payments' ? withPeriod(path, period) : path
  return (
    <Figures columns={3}>
      {by_kind
        .filter(({ kind }) => mayManage || !documentKinds[kind].managersOnly)
        .map(({ kind, count, amount, voided }) => (
          <AuditFigureTile
            key={kind}
            label={`audit.doc.k.${kind}`}
            help={documentKinds[kind].help}
            value={String(count)}
            to={toListPath(documentKinds[kind].listPath)}
          >
            <DotSeparatedLines>
              {amount !== null && <InlineNumber>{formatReportMoney(amount)}</InlineNumber>}
              {voided > 0 && <VoidedCount count={voided} />}
            </DotSeparatedLines>
          </AuditFigureTile>
        ))}
    </Figures>
  )
}

function Statuses({ by_status }: AuditInvoices) {
  const { pick } = useUiLanguage()
  return (
    <Section title="audit.doc.byStatus" help="audit.bills.byStatus">
      {by_status.length ? (
        <CardList>
          {by_status.map(({ status, count, amount, due }) => (
            <ListRow
              wrap
              key={status}
              title={pick(statusLabels[status] ?? buildTextKey('inv.state.', status))}
              sub={
                <DotSeparatedLines>
                  <InlineNumber>{String(count)}</InlineNumber>
                  <InlineNumber>{formatReportMoney(amount)}</InlineNumber>
                  {due !== 0 && <LabelledNumber label="audit.doc.due" value={due} />}
                </DotSeparatedLines>
              }
            />
          ))}
        </CardList>
      ) : (
        <NoRows />
      )}
    </Section>
  )
}

function Employees({ by_user }: AuditInvoices) {
  const mayManage = useIsOwnerOrManager()
  return (
    <Section title="audit.doc.byUser" help="audit.bills.byUser">
      {by_user.length ? (
        <CardList>
          {by_user.map((user, index) => (
            <ListRow
              wrap
              key={index}
              title={user.user_name}
              sub={
                <DotSeparatedLines>
                  <NumberWithNoun label="audit.doc.sales" value={user.sales} />
                  <InlineNumber>{formatReportMoney(user.sales_amount)}</InlineNumber>
                  {mayManage && <NumberWithNoun label="audit.doc.purchases" value={user.purchases} />}
                  <NumberWithNoun label="audit.doc.payments" value={user.payments} />
                  {user.voids > 0 && <VoidedCount count={user.voids} />}
                </DotSeparatedLines>
              }
            />
          ))}
        </CardList>
      ) : (
        <NoRows />
      )}
    </Section>
  )
}

function VoidedList({ totals, voided }: AuditInvoices) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const openDocument = ({ kind, id, bill_id }: AuditInvoices['voided'][number]) => {
    const { documentPath, listPath } = documentKinds[kind]
    navigate(documentPath ? `${documentPath}/${bill_id ?? id}` : listPath)
  }
  return (
    <section className="space-y-2">
      <TitleWithCount
        icon={<TriangleAlert />}
        title="audit.doc.voidedList"
        count={totals.voided}
        help="audit.bills.voided"
      />
      <VirtualRows rows={voided} keyOf={({ id }) => id} empty="audit.doc.noVoid">
        {(row) => (
          <ListRow
            wrap
            title={<NameWithNumber name={pick(`audit.doc.k.${row.kind}`)} no={row.no} />}
            sub={
              <DotSeparatedLines>
                <InlineNumber>{formatDate(row.date)}</InlineNumber>
                {row.by}
                {row.reason}
              </DotSeparatedLines>
            }
            right={<InlineNumber className="font-bold text-muted line-through">{row.amount}</InlineNumber>}
            onClick={() => openDocument(row)}
          />
        )}
      </VirtualRows>
    </section>
  )
}
