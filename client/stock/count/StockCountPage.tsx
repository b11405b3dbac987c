import { Check } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import type { StockCountResult } from '../../../contract/stock/shelf.ts'
import { keepRecord, readRecord } from '../../foundation/connection/device.ts'
import { shopKey } from '../../foundation/connection/queries.ts'
import { useStockStatusQuery } from '../../foundation/connection/reads.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { useSession, useShowsPhones } from '../../foundation/connection/session.ts'
import { foldDigits, formatNumber, formatWhole } from '../../foundation/format/index.ts'
import {
  Badge,
  Button,
  ChipButton,
  Column,
  Columns,
  ErrorNote,
  Facts,
  Figure,
  Form,
  HelpButton,
  ListRow,
  PageHeader,
  Section,
  Text,
  TextField,
  type Tone,
  VirtualRows,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { beep, useBarcodeScan } from '../../foundation/scan/index.ts'
import { fill } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'
import { TallyCard } from '../worth/TallyCard.tsx'

/** Each shop has a count of its own under way. */
export function StockCountPage() {
  const shop = useSession(shopKey)
  return <StockCount key={shop} place={`veltora.stockCount.${shop}`} />
}

function readCodes(place: string): string[] {
  const kept = readRecord(place)
  return Array.isArray(kept) ? kept.filter((code) => typeof code === 'string') : []
}

function StockCount({ place }: { place: string }) {
  // The tally sheet lists units only.
  const hasUnits = Boolean(useStockStatusQuery().data?.units.on_hand)
  const [codes, setCodes] = useState(() => readCodes(place))
  const [typed, setTyped] = useState('')
  const [result, setResult] = useState<StockCountResult>()
  const [error, setError] = useState<unknown>()
  const [isChecking, setChecking] = useState(false)
  useEffect(() => void keepRecord(place, codes), [place, codes])

  const add = (code: string) => {
    if (!code) return
    setCodes((scanned) => [...scanned, code])
    beep('ok')
  }
  useBarcodeScan(add, { untyped: true })
  const addTyped = () => {
    add(foldDigits(typed).trim())
    setTyped('')
  }
  const clear = () => {
    setCodes([])
    setResult(undefined)
  }
  const check = async () => {
    setError(undefined)
    setChecking(true)
    await apiPost('/api/v1/barcodes/count', { codes }).then(setResult, setError)
    setChecking(false)
  }

  return (
    <>
      <PageHeader title="count.title" help="stock.countPage" />
      <Text text="count.steps" tone="muted" className="mb-4" />
      <Columns>
        {hasUnits && (
          <Column>
            <TallyCard />
          </Column>
        )}
        <Column>
          <div className="card flex items-center gap-2 p-4">
            <span role="status" data-testid="count-scanned" className="number text-4xl font-extrabold">
              {formatWhole(codes.length)}
            </span>
            <Text text="count.scanned" tone="muted" />
            <HelpButton term="stock.countScanned" size="sm" />
            <span className="ms-auto">
              <ChipButton text="count.clear" onClick={clear} />
            </span>
          </div>
          <Form onSubmit={addTyped}>
            <TextField
              label="count.typeCode"
              help="stock.countType"
              dir="ltr"
              autoComplete="off"
              enterKeyHint="enter"
              maxLength={200}
              value={typed}
              onChange={setTyped}
            />
          </Form>
          <Button full text="count.check" loading={isChecking} onClick={check} />
          <ErrorNote error={error} />
          {result && <CountResult result={result} />}
          {result && <Button full variant="secondary" text="count.again" onClick={clear} />}
        </Column>
      </Columns>
    </>
  )
}

function CountResult({ result }: { result: StockCountResult }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const { found_devices: found, missing, unexpected, found_items: items, in_stock } = result
  // A shop of accessories alone would read "0 found" above all that it has scanned.
  const hasUnits = useShowsPhones()(in_stock)
  const unitRow =
    (right?: ReactNode) =>
    ({ id, imei1, barcode, label }: StockCountResult['missing'][number]) => (
      <CountRow title={imei1} sub={[barcode, label]} right={right} onClick={() => navigate(`/stock/${id}`)} />
    )
  return (
    <>
      <div className={`grid gap-2 ${hasUnits ? 'grid-cols-3' : ''}`}>
        {hasUnits && (
          <>
            <CountFigure n={found.length} label="count.found" tone="ok" help="stock.countFound" />
            <CountFigure n={missing.length} label="count.missing" tone="payable" help="stock.countMissing" />
          </>
        )}
        <CountFigure
          n={unexpected.length}
          label="count.unexpected"
          tone="receivable"
          help="stock.countUnexpected"
        />
      </div>
      {hasUnits && (
        <WithHelp help="stock.countInStock">
          <Text text={{ en: fill(pick('count.inStock'), { n: formatWhole(in_stock) }) }} />
        </WithHelp>
      )}
      <CountList title="count.missing" rows={missing} row={unitRow()} />
      <CountList
        title="count.unexpected"
        rows={unexpected}
        row={({ code, reason, imei1, device_id }) => (
          <CountRow
            bad
            title={code}
            sub={[pick(reason === 'not_found' ? 'barcode.notFound' : `stock.status.${reason}`), imei1]}
            {...(device_id && { onClick: () => navigate(`/stock/${device_id}`) })}
          />
        )}
      />
      <CountList
        title="count.items"
        help="stock.countItems"
        rows={items}
        row={({ name, sku, scanned, qty }) => (
          <CountRow
            title={name}
            sub={[sku, fill(pick('count.scannedN'), { s: formatWhole(scanned), q: formatNumber(qty) })]}
            right={
              scanned === qty ? <Badge tone="ok" text="count.ok" /> : <Badge tone="gold" text="count.diff" />
            }
          />
        )}
      />
      <CountList
        title="count.found"
        rows={found}
        row={unitRow(<Check size={20} className="text-emerald-deep" />)}
      />
    </>
  )
}

const CountFigure = ({ n, ...figure }: { n: number; label: TextKey; tone: Tone; help: HelpTerm }) => (
  <Figure value={formatWhole(n)} testid={figure.label} {...figure} />
)

interface ListProps<Row> {
  title: TextKey
  help?: HelpTerm
  rows: Row[]
  row: (row: Row) => ReactNode
}

const CountList = <Row,>({ rows, row, ...head }: ListProps<Row>) =>
  rows.length > 0 && (
    <Section {...head}>
      <VirtualRows rows={rows} keyOf={(_, index) => `${head.title} ${index}`}>
        {row}
      </VirtualRows>
    </Section>
  )

interface RowProps {
  title: string
  sub: (string | null)[]
  right?: ReactNode
  onClick?: () => void
  bad?: boolean
}

const CountRow = ({ title, sub, bad, ...row }: RowProps) => (
  <ListRow
    whole
    title={<span className={bad ? 'text-payable' : ''}>{title}</span>}
    sub={<Facts>{sub}</Facts>}
    {...row}
  />
)
