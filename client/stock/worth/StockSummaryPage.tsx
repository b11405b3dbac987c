/*
 * Shows what the stock is worth, in total and by brand, with buttons to export the figures. The
 * page loads one summary and passes it to `WorthByBrand`, which shows the total and a row for each
 * brand. A tap on a brand opens its models, and a tap on a model leads to the stock list for that
 * model. The models come with the summary, so opening a brand sends no further request.
 */
import { ChevronDown, List, Sheet } from 'lucide-react'
import { useState } from 'react'
import { Link, useNavigate } from 'react-router'
import type { StockWorth } from '../../../contract/stock/shelf.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatWhole, lakhs, withCurrency } from '../../foundation/format/index.ts'
import {
  Card,
  CardList,
  Column,
  Columns,
  DirChevron,
  DotSeparated,
  Figure,
  LoadState,
  PageHeader,
  Section,
  SquareButton,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { BrandInitials } from '../list/DeviceRow.tsx'
import { NoUnitsNote } from '../list/NoUnitsNote.tsx'
import { TallyCard } from './TallyCard.tsx'

export function StockSummaryPage() {
  const navigate = useNavigate()
  // The figures are shown whenever there are any, even if `error` is set as well. `LoadState`
  // takes their place only while there is no data, and gets `refetch` so that the user can try
  // again.
  const { data: worth, error, refetch, isFetching } = useShopQuery('/api/v1/reports/stock-summary')
  return (
    <>
      <PageHeader
        title="counter.stockTitle"
        help="counter.stockPage"
        right={
          <>
            <ExportButtons path="/api/v1/exports/stock-summary" name="stock-worth" />
            <SquareButton
              icon={<List size={20} />}
              text="counter.seeList"
              onClick={() => navigate('/stock')}
            />
          </>
        }
      />
      <Columns>
        <Column>
          <TallyCard />
          <Card
            addsTitleToButtonNames
            title="ledgerRep.stockTitle"
            hint="ledgerRep.stockHint"
            icon={<Sheet size={22} />}
            tone="stock"
          >
            <ExportButtons path="/api/v1/exports/stock-cost" name="stock-item-wise" />
          </Card>
        </Column>
        <Column>
          {worth ? (
            <WorthByBrand worth={worth} isFetching={isFetching} />
          ) : (
            <LoadState error={error} retry={refetch} />
          )}
        </Column>
      </Columns>
    </>
  )
}

/**
 * The label of the total says whether it is counted at cost or at asking prices, according to
 * `basis`. The amount in lakhs is added from 100,000, which is one lakh; for 99,999 only the
 * number of units is shown.
 */
function WorthByBrand({
  worth: { basis, value, count, brands },
  isFetching,
}: {
  worth: StockWorth
  isFetching: boolean
}) {
  const { pick } = useUiLanguage()
  // Holds a single id, so at most one brand is open: opening another closes the first, and a
  // second tap on the open one sets `undefined`. All are closed at first.
  const [expandedBrandId, setExpandedBrandId] = useState<string>()
  return (
    <>
      <Figure
        isMain
        tone="stock"
        testid="stock-worth"
        label={{
          en: `${pick('counter.stockWorth')} (${pick(basis === 'cost' ? 'counter.worthCost' : 'counter.worthAsking')})`,
        }}
        help="counter.stockValue"
        value={withCurrency(formatWhole(value))}
        note={
          <DotSeparated>
            {`${formatWhole(count)} ${pick('counter.phones', count)}`}
            {value >= 100_000 && `${lakhs(value)} ${pick('counter.lakh')}`}
          </DotSeparated>
        }
      />
      {brands.length === 0 ? (
        <NoUnitsNote isFetching={isFetching} />
      ) : (
        <Section title="counter.tapBrand" help="counter.stockBrands">
          <CardList>
            {brands.map((brand) => (
              <BrandRow
                key={brand.brand_id}
                brand={brand}
                isOpen={brand.brand_id === expandedBrandId}
                onTap={() =>
                  setExpandedBrandId(brand.brand_id === expandedBrandId ? undefined : brand.brand_id)
                }
              />
            ))}
          </CardList>
        </Section>
      )}
    </>
  )
}

/**
 * Shared by the brand buttons and the model links. Each adds its own height and text style.
 */
const rowClass = 'flex w-full items-center gap-3 px-4 py-2 text-start -outline-offset-2 hover:shade'

/**
 * Has no state of its own. The parent decides whether it is open, since that depends on the other
 * brands.
 */
function BrandRow({
  brand,
  isOpen,
  onTap,
}: {
  brand: StockWorth['brands'][number]
  isOpen: boolean
  onTap: () => void
}) {
  // The models are rendered only while the brand is open. Their names are encoded for the link
  // because a name with "&" would otherwise be cut off at that sign in the query.
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onTap}
        className={`${rowClass} min-h-16 font-semibold`}
      >
        <BrandInitials name={brand.name} />
        <CountAndValue {...brand} />
        <ChevronDown size={18} className={`shrink-0 text-muted ${isOpen ? 'rotate-180' : ''}`} />
      </button>
      {isOpen &&
        brand.models.map((model) => (
          <Link
            key={model.model_id}
            to={`/stock?model_id=${model.model_id}&model=${encodeURIComponent(model.name)}`}
            className={`${rowClass} min-h-14 border-t border-line bg-ground ps-16 text-sm @max-[19rem]/list:ps-8`}
          >
            <CountAndValue {...model} />
            <DirChevron className="text-muted" />
          </Link>
        ))}
    </div>
  )
}

/**
 * Used for a brand and for a model, which both have these three fields. It returns a fragment so
 * that its two parts are direct items of the row's flex layout: the name takes the free space and
 * pushes the value to the end. `<bdi>` keeps the writing direction of a name from affecting the
 * text around it.
 */
function CountAndValue({ name, count, value }: { name: string; count: number; value: number }) {
  const { pick, cls } = useUiLanguage()
  return (
    <>
      <span className="min-w-0 flex-1">
        <bdi>{name}</bdi>
        <span className={`block font-normal text-muted ${cls('sm')}`}>
          {formatWhole(count)} {pick('counter.phones', count)}
        </span>
      </span>
      <span className="number">{formatWhole(value)}</span>
    </>
  )
}
