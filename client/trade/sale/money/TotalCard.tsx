import { formatMoney, formatNumber } from '../../../foundation/format/index.ts'
import { HelpButton, ShrinkToFitNumber, Text } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { SaleDraftProps } from '../figures.ts'

export function TotalCard({
  figures: { total, tax, rate: taxRate, isTaxByItem, unpaid },
}: Pick<SaleDraftProps, 'figures'>) {
  const { pick, cls } = useUiLanguage()
  return (
    <div className="card px-4 py-1 wide:py-2">
      <div className="flex items-center justify-between gap-3">
        <span className="flex items-center gap-1">
          <Text text="common.total" bold />
          <HelpButton term="sale.total" size="sm" />
        </span>
        <span data-testid="sale-total" className="min-w-0 flex-1 text-end text-ink">
          <ShrinkToFitNumber className="text-3xl leading-8">{formatMoney(total)}</ShrinkToFitNumber>
        </span>
      </div>
      {tax > 0 && (
        <p className={`text-end text-muted ${cls('sm')} leading-normal`}>
          {pick('saleTax.incl')} <span className="number">{formatMoney(tax)}</span> (
          <bdi>{isTaxByItem ? pick('saleTax.byItem') : `${taxRate}%`}</bdi>)
        </p>
      )}
      {unpaid > 0 && (
        <div className="flex h-5 items-center justify-between gap-3">
          <span className="flex items-center gap-1">
            <Text text="counter.remaining" size="sm" tone="muted" />
            <HelpButton term="common.remaining" size="sm" />
          </span>
          <span className="number font-semibold text-receivable">{formatNumber(unpaid)}</span>
        </div>
      )}
    </div>
  )
}
