import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import { formatNumber } from '../../foundation/format/index.ts'
import { DotSeparated, ListRow } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'

interface Props {
  item: { id: string; name: string; sku: string; qty: number; reorder_level?: number }
  /** Shown after the item's code and count. */
  details?: ReactNode
  right: ReactNode
}

/** An item in a report. A tap opens the item's page. */
export function ItemReportRow({ item: { id, name, sku, qty, reorder_level }, details, right }: Props) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const count = formatNumber(qty) + (reorder_level === undefined ? '' : ` / ${formatNumber(reorder_level)}`)
  return (
    <ListRow
      wrap
      title={name}
      sub={
        <DotSeparated>
          <span className="number">{sku}</span>
          <span>
            {pick('acc.qty')}{' '}
            <span dir="ltr" className="number">
              {count}
            </span>
          </span>
          {details}
        </DotSeparated>
      }
      right={right}
      onClick={() => navigate(`/accessories/${id}`)}
    />
  )
}

/** Shows a number with the noun that it counts, such as "12 bills". */
export function NumberWithNoun({ n, noun }: { n: number; noun: TextKey }) {
  return `${formatNumber(n)} ${useUiLanguage().pick(noun, n)}`
}

/** Shows a number with a word before it, such as "Sold 12". */
export function LabelledNumber({ label, n }: { label: TextKey; n: number }) {
  const { pick, cls } = useUiLanguage()
  return (
    <>
      <span className={`font-normal text-muted ${cls('sm')}`}>{pick(label)}</span>{' '}
      <span className="number">{formatNumber(n)}</span>
    </>
  )
}
