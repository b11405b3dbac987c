import { ArrowDown, ArrowUp } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { HelpButton } from './HelpButton.tsx'
import { EmptyNote, LoadState } from './LoadState.tsx'

export interface TableColumn<Row> {
  key: string
  head: TextValue
  cell: (row: Row) => ReactNode
  /** Amounts and counts: their last digits stand under each other. */
  figure?: boolean
  /** Its cell of the last line. */
  total?: ReactNode
  /** A tap on its head asks `onSort`. */
  sortable?: boolean
  /** A help term. */
  help?: string
}

interface Props<Row> {
  /** Names the table for those who hear the screen. */
  label: TextValue
  columns: TableColumn<Row>[]
  /** Undefined until they have arrived. */
  rows: Row[] | undefined
  keyOf: (row: Row, index: number) => string | number
  error?: unknown
  retry?: () => unknown
  empty?: TextValue
  /** A tap anywhere on a row but on its own buttons. */
  onOpen?: (row: Row) => void
  /** How the caller has ordered the rows. */
  sort?: { key: string; desc?: boolean } | null
  onSort?: (key: string) => void
}

const cellBox = 'px-3 whitespace-nowrap first:sticky first:start-0 first:bg-inherit first:ps-4 last:pe-4'
// Figures end on the right in Urdu too.
const sideOf = ({ figure }: { figure?: boolean }) => (figure ? 'text-right' : 'text-start')

/** Figures in columns. On a phone it scrolls sideways inside itself, and its first column stays. */
export function DataTable<Row>({ rows, error, retry, empty = 'common.nothingFound', ...table }: Props<Row>) {
  if (!rows) return <LoadState error={error} retry={retry} />
  if (!rows.length) return <EmptyNote text={empty} />
  return <Table rows={rows} {...table} />
}

function Table<Row>({ label, columns, rows, keyOf, onOpen, sort, onSort }: Props<Row> & { rows: Row[] }) {
  const { pick, cls } = useUiLanguage()
  const { drawn, end } = useGrowing(rows.length)
  return (
    <div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be within reach of the arrow keys */}
      <section tabIndex={0} aria-label={pick(label)} className="card relative overflow-x-auto">
        <table className={`w-full ${cls('md')}`}>
          <thead>
            <tr className={`bg-ground text-muted ${cls('sm')}`}>
              {columns.map((column) => (
                <Head key={column.key} column={column} sort={sort} onSort={onSort} />
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.slice(0, drawn).map((row, i) => (
              <TableRow key={keyOf(row, i)} row={row} columns={columns} onOpen={onOpen} />
            ))}
          </tbody>
          {columns.some(({ total }) => total !== undefined) && (
            <tfoot>
              <tr className="border-t border-edge bg-ground font-bold">
                {columns.map((column) => (
                  <td key={column.key} className={`py-3 ${cellBox} ${sideOf(column)}`}>
                    <bdi className={column.figure ? 'number' : ''}>{column.total}</bdi>
                  </td>
                ))}
              </tr>
            </tfoot>
          )}
        </table>
      </section>
      <div ref={end} />
    </div>
  )
}

function Head<Row>({
  column,
  sort,
  onSort,
}: { column: TableColumn<Row> } & Pick<Props<Row>, 'sort' | 'onSort'>) {
  const name = useUiLanguage().pick(column.head)
  const order = sort?.key === column.key ? (sort.desc ? 'descending' : 'ascending') : undefined
  const Arrow = sort?.desc ? ArrowDown : ArrowUp
  return (
    <th scope="col" aria-sort={order} className={`font-semibold ${cellBox} ${sideOf(column)}`}>
      <span className="inline-flex min-h-10 items-center">
        {column.sortable ? (
          <button
            type="button"
            onClick={() => onSort?.(column.key)}
            className={`flex min-h-10 items-center gap-1 hover:text-ink ${order ? 'text-ink' : ''}`}
          >
            {name}
            {order && <Arrow size={14} />}
          </button>
        ) : (
          name
        )}
        {column.help && <HelpButton term={column.help} size="sm" />}
      </span>
    </th>
  )
}

function TableRow<Row>({ row, columns, onOpen }: { row: Row } & Pick<Props<Row>, 'columns' | 'onOpen'>) {
  return (
    <tr
      tabIndex={onOpen && 0}
      onClick={({ target }) => (target as Element).closest('a, button, input, label') || onOpen?.(row)}
      onKeyDown={({ key, target, currentTarget }) =>
        key === 'Enter' && target === currentTarget && onOpen?.(row)
      }
      className={`border-t border-line bg-surface -outline-offset-2 hover:bg-ground ${onOpen ? 'cursor-pointer' : ''}`}
    >
      {columns.map((column) => (
        <td key={column.key} className={`h-12 py-1.5 first:font-semibold ${cellBox} ${sideOf(column)}`}>
          {/* A long name breaks, or the column that stays would cover a phone's whole width. */}
          <div className={column.figure ? '' : 'w-max max-w-36 whitespace-normal wide:max-w-xs'}>
            <bdi className={column.figure ? 'number' : ''}>{column.cell(row)}</bdi>
          </div>
        </td>
      ))}
    </tr>
  )
}

const batch = 100

/** A cheap phone draws a hundred rows at once, and the next hundred when their end comes near. */
function useGrowing(count: number) {
  const [drawn, setDrawn] = useState(batch)
  const end = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (drawn >= count) return
    const watcher = new IntersectionObserver(
      (sights) => sights.some((sight) => sight.isIntersecting) && setDrawn(drawn + batch),
      { rootMargin: '1000px' },
    )
    watcher.observe(end.current!)
    return () => watcher.disconnect()
  }, [drawn, count])
  return { drawn, end }
}
