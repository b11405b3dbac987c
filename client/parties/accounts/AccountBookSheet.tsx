/*
 * Shows one money account in a bottom sheet: the entries of its book, fetched page by page as the
 * user scrolls, and the buttons to edit or delete it. Editing is handed back to the caller through
 * `onEdit`, but deleting is handled here: a tap sets `isDeleting`, and the next render returns the
 * confirmation instead of the sheet. Both views share `onClose`, so closing the confirmation
 * closes everything and doesn't lead back to the book.
 */
import { Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { BookRow, CashAccount } from '../../../contract/money/accounts.ts'
import { usePaginatedList } from '../../foundation/connection/paginatedLists.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  Button,
  CardList,
  DotSeparated,
  EmptyNote,
  ListRow,
  LoadMoreOnScroll,
  LoadState,
  Section,
} from '../../foundation/kit/index.ts'
import { nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { AmountWithBalance } from '../AmountWithBalance.tsx'

interface Props {
  account: CashAccount
  /** `undefined`: the user may not edit accounts. Only owners may. */
  onEdit: (() => void) | undefined
  onClose: () => void
}

/** Lists the entries of a money account, with the balance after each. */
export function AccountBookSheet({ account, onEdit, onClose }: Props) {
  const { pick } = useUiLanguage()
  const deleteMutation = useShopMutation('DELETE', () => `/api/v1/ledger/accounts/${account.id}`)
  const [isDeleting, setDeleting] = useState(false)
  // `rows` is undefined until the first page has arrived. The sheet relies on this to tell a book
  // that is loading or has failed from one that is empty.
  const book = usePaginatedList(`/api/v1/ledger/accounts/${account.id}/book`)

  // Any balance other than 0, even a negative one, replaces the warning with the hint: 500 gives
  // `cash.notEmpty`, and 0 gives the `cashAccount` warning.
  if (isDeleting)
    return (
      <ConfirmDelete
        open
        onClose={onClose}
        name={pick(nameOf(account))}
        {...(account.balance ? { hint: 'cash.notEmpty' } : { warn: 'cashAccount' })}
        onConfirm={() => deleteMutation.mutateAsync()}
      />
    )
  // The delete button sits inside the `onEdit` block, so a user who may not edit can't delete
  // either. The default account can be edited, but has no delete button.
  return (
    <BottomSheet open onClose={onClose} title="cash.book">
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
        <Section title="cash.book" help="accounts.book">
          {!book.rows && <LoadState error={book.error} retry={book.retry} />}
          {book.rows?.length === 0 && <EmptyNote text="common.nothingFound" />}
          {Boolean(book.rows?.length) && (
            <CardList>
              {book.rows?.map((row, i) => (
                <BookEntryRow key={i} row={row} />
              ))}
            </CardList>
          )}
          {book.nextPage && <LoadMoreOnScroll nextPage={book.nextPage} />}
        </Section>
      </div>
    </BottomSheet>
  )
}

/**
 * An entry holds `in` and `out` separately, and the row joins them into one signed amount: `in` 0
 * and `out` 300 give -300. The memo is split at ' · ' so that its parts become separate items.
 */
function BookEntryRow({ row }: { row: BookRow }) {
  const { pick, dir } = useUiLanguage()
  return (
    <ListRow
      wrap
      voided={row.reversed && 'del.deleted'}
      title={
        // Set the direction. Otherwise an Urdu text that begins with a number would run from left to right.
        <span dir={dir}>
          <DotSeparated>{pick({ en: row.memo ?? '—', ur: row.memo_ur }).split(' · ')}</DotSeparated>
        </span>
      }
      sub={<span className="number">{formatDate(row.at)}</span>}
      right={<AmountWithBalance amount={row.in > 0 ? row.in : -row.out} balance={row.balance} />}
    />
  )
}
