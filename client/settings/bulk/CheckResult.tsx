import { Check, ListChecks, Minus, TriangleAlert, X } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { BulkKind, BulkPreview, BulkPreviewRow } from '../../../contract/bulk.ts'
import { formatDateTime, formatMoney, formatNumber } from '../../foundation/format/index.ts'
import {
  Badge,
  BottomBar,
  BottomSheet,
  Card,
  HelpButton,
  KeyValueRow,
  ListRow,
  Notice,
  Text,
  tints,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

type Status = BulkPreviewRow['status']

/** The columns of the file that are shown for each row. */
const bulkPreviewColumns: Record<BulkKind, string[]> = {
  stock: ['imei1', 'brand', 'model', 'condition', 'pta', 'cost', 'asking', 'supplier_name'],
  people: ['name', 'phone', 'type', 'opening', 'direction'],
  items: ['name', 'category', 'qty', 'cost', 'price'],
  sales: ['imei1', 'price', 'paid', 'customer_name', 'date'],
  expenses: ['date', 'category', 'amount', 'description', 'account'],
}

const statusStyles = {
  ok: { Icon: Check, badge: 'ok', tint: 'ok' },
  warn: { Icon: TriangleAlert, badge: 'warn', tint: 'receivable' },
  error: { Icon: X, badge: 'bad', tint: 'payable' },
  skip: { Icon: Minus, badge: 'muted', tint: 'plain' },
} as const
const statuses = Object.keys(statusStyles) as Status[]

interface Props {
  kind: BulkKind
  check: BulkPreview
  /** The user hasn't tried to import this file yet. */
  isBeforeImport: boolean
  /** The import button. It stays visible, however many rows there are. */
  children: ReactNode
}

export function CheckResult({ kind, check, isBeforeImport, children }: Props) {
  const { pick } = useUiLanguage()
  const [openedRow, setOpenedRow] = useState<BulkPreviewRow>()
  const hasError = ({ status }: BulkPreviewRow) => status === 'error'
  // The rows with errors are first. Otherwise nobody would find three of them among two thousand.
  const rows = [...check.rows.filter(hasError), ...check.rows.filter((row) => !hasError(row))]
  return (
    <Card
      title="bulk.previewTitle"
      help="more.bulk.preview"
      // Isolate each name. Otherwise an Urdu screen would show 2025.csv as csv.2025.
      hint={{ en: [check.file_name, ...check.tabs].map((name) => `\u2068${name}\u2069`).join(' · ') }}
      icon={<ListChecks />}
      testid="bulk-check"
    >
      <div className="flex flex-wrap items-center gap-1">
        {statuses.map((status) => (
          <Badge
            key={status}
            text={{ en: `${formatNumber(check.counts[status])} ${pick(`bulk.${status}`)}` }}
            tone={statusStyles[status].badge}
          />
        ))}
        <HelpButton term="more.bulk.counts" size="sm" />
      </div>
      {check.already_imported_at && (
        <Notice tone="receivable" icon={<TriangleAlert size={18} />}>
          {fillIn(pick('bulk.alreadyImported'), { when: formatDateTime(check.already_imported_at) })}
        </Notice>
      )}
      {isBeforeImport && <Text text="bulk.previewHint" size="sm" tone="muted" />}
      <VirtualRows rows={rows} keyOf={({ row }) => String(row)}>
        {(row) => <RowLine kind={kind} row={row} onOpen={() => setOpenedRow(row)} />}
      </VirtualRows>
      <BottomBar isOnCard>
        <div className="w-full space-y-2">
          {!check.can_import && (
            <Text text={check.counts.error ? 'bulk.fixFirst' : 'bulk.noRows'} size="sm" tone="payable" />
          )}
          {check.unpaid > 0 && (
            <Text
              text={withValues('bulk.unpaidBills', { amount: formatMoney(check.unpaid) })}
              size="sm"
              tone="payable"
              bold
            />
          )}
          {children}
        </div>
      </BottomBar>
      {openedRow && (
        <RowSheet row={openedRow} columns={check.columns} onClose={() => setOpenedRow(undefined)} />
      )}
    </Card>
  )
}

function BulkRowStatusIcon({ status }: { status: Status }) {
  const { pick } = useUiLanguage()
  const { Icon } = statusStyles[status]
  return (
    <Icon size={16} strokeWidth={2.6} role="img" aria-hidden={false} aria-label={pick(`bulk.${status}`)} />
  )
}

function RowLine({ kind, row, onOpen }: { kind: BulkKind; row: BulkPreviewRow; onOpen: () => void }) {
  const { status, values, messages } = row
  const filledColumns = bulkPreviewColumns[kind].filter((key) => values[key])
  return (
    <ListRow
      wrap
      onClick={onOpen}
      title={
        <span className={`text-sm ${status === 'skip' ? 'font-normal text-muted' : ''}`}>
          {/* Not the row's `icon`, because small phones hide icons. */}
          <span
            className={`me-2 inline-flex items-center gap-1 rounded-md px-1.5 py-0.5 ${tints[statusStyles[status].tint]}`}
          >
            <span className="number text-xs font-bold">{row.row}</span>
            <BulkRowStatusIcon status={status} />
          </span>
          {filledColumns.map((key, index) => (
            <span key={key}>
              {index > 0 && ' · '}
              <bdi className="inline-block">{values[key]}</bdi>
            </span>
          ))}
          {!filledColumns.length && '—'}
        </span>
      }
      sub={
        messages.length > 0 && (
          <Text
            text={{ en: messages.length > 1 ? `${messages[0]} (+${messages.length - 1})` : messages[0]! }}
            size="sm"
            tone={status === 'error' ? 'payable' : 'muted'}
          />
        )
      }
    />
  )
}

function RowSheet({
  row,
  columns,
  onClose,
}: {
  row: BulkPreviewRow
  columns: BulkPreview['columns']
  onClose: () => void
}) {
  const { pick } = useUiLanguage()
  const { status, values, messages } = row
  return (
    <BottomSheet open onClose={onClose} title={{ en: `${pick('bulk.row')} ${row.row}` }}>
      <div className="space-y-2">
        <div className="flex items-center gap-2">
          <span
            aria-hidden
            className={`grid size-8 place-items-center rounded-full ${tints[statusStyles[status].tint]}`}
          >
            <BulkRowStatusIcon status={status} />
          </span>
          <Text text={`bulk.${status}`} bold />
        </div>
        {[...new Set(messages)].map((message) => (
          <Notice key={message} tone={status === 'error' ? 'payable' : 'plain'}>
            {message}
          </Notice>
        ))}
        <div className="divide-y divide-line">
          {columns.map(
            ({ key, label }) => values[key] && <KeyValueRow key={key} k={{ en: label }} v={values[key]} />,
          )}
        </div>
      </div>
    </BottomSheet>
  )
}
