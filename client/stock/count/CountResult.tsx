import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { StockCountResult } from '../../../contract/stock/shelf.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { formatNumber, formatWhole } from '../../foundation/format/index.ts'
import {
  Badge,
  DotSeparated,
  Figure,
  ListRow,
  Section,
  Text,
  type Tone,
  VirtualRows,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'
import { piecesInRepairsText } from '../units/labels.ts'

type CountedItem = StockCountResult['found_items'][number]

/**
 * Whether the number of scanned pieces matches the stock. Pieces on the bills of open repairs may already be in the phones, so the
 * user needn't find them on the shelf.
 */
const matchesStock = ({ scanned, qty, fitted }: CountedItem) =>
  scanned >= qty - fitted && scanned <= Math.max(0, qty)

/** Shows the result of a stock count. */
export function CountResult({
  result,
  hasUnits,
}: {
  result: StockCountResult
  hasUnits: boolean | undefined
}) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const mayWriteOff = useIsOwnerOrManager()
  const {
    found_devices: foundUnits,
    missing: missingUnits,
    unexpected: unexpectedScans,
    found_items: countedItems,
    in_stock,
  } = result
  const createUnitRowRenderer =
    (right?: ReactNode) =>
    ({ id, imei1, barcode }: StockCountResult['missing'][number]) => (
      <CountRow title={imei1} sub={[barcode]} right={right} onClick={() => navigate(`/stock/${id}`)} />
    )
  return (
    <>
      <div className="grid grid-cols-2 gap-2">
        {hasUnits && (
          <>
            <CountFigure n={foundUnits.length} label="count.found" tone="ok" help="stock.countFound" />
            <CountFigure
              n={missingUnits.length}
              label="count.missing"
              tone="payable"
              help="stock.countMissing"
            />
          </>
        )}
        <CountFigure
          n={unexpectedScans.length}
          label="count.unexpected"
          tone="receivable"
          help="stock.countUnexpected"
        />
      </div>
      {hasUnits && (
        <WithHelp help="stock.countInStock">
          <Text text={withValues('count.inStock', { n: formatWhole(in_stock) })} />
        </WithHelp>
      )}
      <CountList
        title="count.missing"
        help="stock.countMissing"
        rows={missingUnits}
        renderRow={createUnitRowRenderer()}
      >
        {mayWriteOff && <Text text="count.wayOut" size="sm" tone="muted" />}
      </CountList>
      <CountList
        title="count.unexpected"
        help="stock.countUnexpected"
        rows={unexpectedScans}
        renderRow={({ code, reason, imei1, device_id }) => (
          <CountRow
            isAlarming
            title={code}
            sub={[pick(reason === 'not_found' ? 'barcode.notFound' : `stock.status.${reason}`), imei1]}
            {...(device_id && { onClick: () => navigate(`/stock/${device_id}`) })}
          />
        )}
      />
      <CountList
        title="count.items"
        help="stock.countItems"
        rows={countedItems}
        renderRow={(item) => (
          <CountRow
            title={item.name}
            sub={[
              item.sku,
              fillIn(pick('count.scannedN'), { s: formatWhole(item.scanned), q: formatNumber(item.qty) }),
              item.fitted > 0 && pick(piecesInRepairsText(item.fitted)),
            ]}
            right={
              matchesStock(item) ? (
                <Badge tone="ok" text="count.ok" />
              ) : (
                <Badge tone="gold" text="count.diff" />
              )
            }
          />
        )}
      />
      <CountList
        title="count.found"
        help="stock.countFound"
        rows={foundUnits}
        renderRow={createUnitRowRenderer(<Check size={20} className="text-emerald-deep" />)}
      />
    </>
  )
}

const CountFigure = ({ n, ...figureProps }: { n: number; label: TextKey; tone: Tone; help: HelpTerm }) => (
  <Figure value={formatWhole(n)} testid={figureProps.label} {...figureProps} />
)

interface ListProps<Row> {
  title: TextKey
  help: HelpTerm
  rows: Row[]
  renderRow: (row: Row) => ReactNode
  children?: ReactNode
}

const CountList = <Row,>({ rows, renderRow, children, ...sectionProps }: ListProps<Row>) =>
  rows.length > 0 && (
    <Section {...sectionProps}>
      {children}
      <VirtualRows rows={rows} keyOf={(_, index) => `${sectionProps.title} ${index}`}>
        {renderRow}
      </VirtualRows>
    </Section>
  )

interface RowProps {
  title: string
  sub: (string | false | null)[]
  right?: ReactNode
  onClick?: () => void
  isAlarming?: boolean
}

const CountRow = ({ title, sub, isAlarming, ...rowProps }: RowProps) => (
  <ListRow
    wrap
    title={<span className={isAlarming ? 'text-payable' : ''}>{title}</span>}
    sub={<DotSeparated>{sub}</DotSeparated>}
    {...rowProps}
  />
)
