/*
 * Lists payments from and to other countries, first summed up by currency and then one by one. The
 * sums arrive ready from the server, and the component relies on its caller to leave it out when
 * there are no rows.
 */
import { Globe } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { AuditInternational } from '../../../../contract/reports/audit-finance.ts'
import { formatDate, formatNumber } from '../../../foundation/format/index.ts'
import { DotSeparated, ListRow, Section, VirtualRows } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditNotes,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
} from '../frame/index.ts'

export function Remittances({
  remittances: { rows, by_currency, notes },
}: {
  remittances: AuditInternational
}) {
  const { pick } = useUiLanguage()
  // Each currency reads from left to right as a conversion, whatever the page direction. With
  // 10000 received, 200 in fees and 9800 net, the fee and the net amount follow the converted sum;
  // with fees of 0 that part is left out, since both sums would be equal.
  return (
    <Section
      title="audit.fin.international"
      help="audit.finance.international"
      right={<Globe size={18} className="text-muted" />}
    >
      <MutedLine>
        <DotSeparated>
          {by_currency.map(({ currency, foreign_amount, pkr_amount, fees, net, count }) => (
            <span key={currency} dir="ltr">
              {currency} {formatNumber(foreign_amount)} → {formatReportMoney(pkr_amount)}
              {fees !== 0 && (
                <>
                  {' − '}
                  <bdi>{pick('paym.fee')}</bdi> {formatReportNumber(fees)} = {formatReportNumber(net)}
                </>
              )}{' '}
              ({count})
            </span>
          ))}
        </DotSeparated>
      </MutedLine>
      <VirtualRows rows={rows} keyOf={(row) => row.document_id}>
        {(row) => <RemittanceRow row={row} />}
      </VirtualRows>
      <AuditNotes notes={notes} />
    </Section>
  )
}

function RemittanceRow({ row }: { row: AuditInternational['rows'][number] }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // Sets both sign and colour; any direction other than `in` is shown as outgoing.
  const isIncoming = row.direction === 'in'
  // The title prefers the party's name, then the sender's, then a dash. The sender moves to the
  // second line only when the party already fills the title, so no name appears twice. A fee of 0
  // is still shown, because only null means that there is none. Payments open the general payments
  // page, while other documents open their own: type `sale` with id 7 would lead to `/sales/7`.
  return (
    <ListRow
      wrap
      title={
        <DotSeparated>
          {row.party_name ?? row.sender_name ?? '—'}
          <InlineNumber className="font-normal text-muted">{row.document_no}</InlineNumber>
        </DotSeparated>
      }
      sub={
        <DotSeparated>
          <InlineNumber>{formatDate(row.date)}</InlineNumber>
          {row.currency && (
            <InlineNumber>{`${row.currency} ${formatNumber(row.foreign_amount)} @ ${row.rate}`}</InlineNumber>
          )}
          {row.service}
          {row.country}
          {row.party_name && row.sender_name}
          {row.reference}
          {row.fee !== null && (
            <LabelledNumber
              label="paym.fee"
              value={`${formatReportNumber(row.fee)} → ${formatReportNumber(row.net)}`}
            />
          )}
          {pick(`paym.st.${row.status}`)}
        </DotSeparated>
      }
      right={
        <InlineNumber
          className={`font-bold ${isIncoming ? 'text-emerald-deep' : 'text-payable'}`}
        >{`${isIncoming ? '+' : '−'} ${formatReportMoney(row.pkr_amount)}`}</InlineNumber>
      }
      onClick={() =>
        navigate(row.document_type === 'payment' ? '/payments' : `/${row.document_type}s/${row.document_id}`)
      }
    />
  )
}
