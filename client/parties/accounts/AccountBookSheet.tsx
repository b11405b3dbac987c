import { Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { BookRow, CashAccount } from '../../../contract/accounts.ts'
import { useLongList } from '../../foundation/connection/longLists.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatDate, formatNumber } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  Button,
  EmptyNote,
  HelpButton,
  LoadState,
  MoneyAmount,
  MoreRows,
  Text,
} from '../../foundation/kit/index.ts'
import { nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

interface Props {
  account: CashAccount
  /** Only the owner changes accounts. */
  onEdit: (() => void) | undefined
  onClose: () => void
}

/** What came into an account and went out of it, with the balance after each entry. */
export function AccountBookSheet({ account, onEdit, onClose }: Props) {
  const { pick } = useUiLanguage()
  const remove = useShopMutation('DELETE', () => `/api/v1/ledger/accounts/${account.id}`)
  const [deleting, setDeleting] = useState(false)
  const book = useLongList(['book', account.id], `/api/v1/ledger/accounts/${account.id}/book`)

  if (deleting)
    return (
      <ConfirmDelete
        open
        onClose={onClose}
        name={pick(nameOf(account))}
        warn="cashAccount"
        onConfirm={() => remove.mutateAsync()}
      />
    )
  return (
    <BottomSheet open onClose={onClose} title={nameOf(account)}>
      <div className="space-y-4">
        {onEdit && (
          <div className="flex gap-2">
            <Button
              type="button"
              variant="secondary"
              size="md"
              full
              text="crud.editAccount"
              icon={<Pencil size={18} />}
              onClick={onEdit}
            />
            {!account.is_default && (
              <Button
                type="button"
                variant="secondary"
                size="md"
                full
                text="crud.delete"
                icon={<Trash2 size={18} className="text-payable" />}
                onClick={() => setDeleting(true)}
              />
            )}
          </div>
        )}
        <div className="flex items-center gap-1.5">
          <h3>
            <Text text="cash.book" tone="muted" bold />
          </h3>
          <HelpButton term="accounts.book" size="sm" />
        </div>
        {!book.rows && <LoadState error={book.error} retry={book.retry} />}
        {book.rows?.length === 0 && <EmptyNote text="common.nothingFound" />}
        <ul className="divide-y divide-line">
          {book.rows?.map((row, i) => (
            <Entry key={i} row={row} />
          ))}
        </ul>
        {book.more && <MoreRows more={book.more} />}
      </div>
    </BottomSheet>
  )
}

function Entry({ row }: { row: BookRow }) {
  const { cls, pick } = useUiLanguage()
  const crossed = row.reversed ? 'line-through' : ''
  return (
    <li className={`flex items-center gap-3 py-2.5 ${row.reversed ? 'opacity-50' : ''}`}>
      <div className="min-w-0 flex-1">
        <p className={`font-semibold break-words ${cls('md')} ${crossed}`}>
          <bdi>{pick({ en: row.memo ?? '—', ur: row.memo_ur })}</bdi>
        </p>
        <p className="text-xs text-muted">
          <span className="number">{formatDate(row.at)}</span>
        </p>
      </div>
      <div className="shrink-0 text-end">
        <p className={crossed}>
          {row.in > 0 ? <MoneyAmount value={row.in} tone="ink" /> : <MoneyAmount value={-row.out} />}
        </p>
        <p className="number text-xs text-muted">= {formatNumber(row.balance)}</p>
      </div>
    </li>
  )
}
