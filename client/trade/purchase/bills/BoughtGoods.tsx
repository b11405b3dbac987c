import type { PurchaseRow } from '../../../../contract/trade/purchases.ts'
import { DotSeparated } from '../../../foundation/kit/index.ts'
import { fillIn } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'

/** Summarises the goods of a purchase: "24 phones · 50 pieces". */
export function BoughtGoods({ goods }: Pick<PurchaseRow, 'goods'>) {
  const { pick, cls } = useUiLanguage()
  return (
    <span className={`text-muted ${cls('sm')}`}>
      <DotSeparated>
        {goods.map(({ category, count }) =>
          fillIn(pick(category ? `stock.countBy.${category}` : 'transfer.pieces'), { n: count }),
        )}
      </DotSeparated>
    </span>
  )
}
