/*
 * Shows the shop's money accounts with their balances, warns about balances that are negative by
 * mistake, and opens the sheets for adding, editing, moving money and reading an account's book. A
 * single `sheet` state decides which sheet is open, so opening one replaces another: the edit
 * button in the book sheet swaps the book for the edit form. The role decides what is offered:
 * owners add and edit accounts, while owners and managers open books, move money and see the
 * transfers. A handler that is left undefined is how a row or sheet learns that an action isn't
 * allowed.
 */
import { ArrowLeftRight, Plus } from 'lucide-react'
import { useState } from 'react'
import type { CashAccount } from '../../../contract/money/accounts.ts'
import { useCashAccountsQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager, useSession } from '../../foundation/connection/session.ts'
import {
  Button,
  CardList,
  DotSeparated,
  ListRow,
  LoadState,
  MoneyAmount,
  Notice,
  PageHeader,
  SquareButton,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { fillIn, nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { AccountBookSheet } from './AccountBookSheet.tsx'
import { AddAccountSheet, EditAccountSheet, emptyAccount } from './AccountForms.tsx'
import { AccountTransfers } from './AccountTransfers.tsx'
import { MoveMoneySheet } from './MoveMoneySheet.tsx'

/**
 * The sheets for a particular account carry it with them, so `book` or `edit` can't be opened
 * without one. It is the account as it was when the user tapped.
 */
type Sheet = { name: 'add' | 'move' } | { name: 'book' | 'edit'; account: CashAccount }

/** Lists where the shop's money is: cash drawers, banks, wallets, and money that is still on its way. */
export function CashAccountsPage() {
  const { pick } = useUiLanguage()
  const { data: accounts, error, refetch } = useCashAccountsQuery()
  // While `me` isn't known, this is false, so the owner's buttons stay hidden until the session
  // says otherwise.
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')
  const mayMove = useIsOwnerOrManager()
  // `undefined` means that no sheet is open.
  const [sheet, setSheet] = useState<Sheet>()
  // The draft lives on the page and not in the sheet, because the sheet is unmounted on closing
  // and would lose what was typed.
  const [newAccount, setNewAccount] = useState(emptyAccount)
  const close = () => setSheet(undefined)
  // The move button needs at least two accounts, since a transfer must have different ends. An
  // account with a negative balance gets its notice below the list, one notice per account: at
  // -3000 a bank account gets one, a cheque account doesn't.
  return (
    <>
      <PageHeader
        title="cash.title"
        help="more.tile.cash"
        right={
          isOwner && (
            <SquareButton
              icon={<Plus size={22} />}
              text="cash.new"
              tone="bg-emerald text-white"
              onClick={() => setSheet({ name: 'add' })}
            />
          )
        }
      />
      <div className="space-y-4">
        {!accounts && <LoadState error={error} retry={refetch} />}
        {accounts && (
          <CardList>
            {accounts.map((account) => (
              <ListRow
                key={account.id}
                wrap
                title={pick(nameOf(account))}
                sub={
                  <DotSeparated>
                    {pick(`pay.${account.kind}`)}
                    {account.account_no && <span className="number">{account.account_no}</span>}
                  </DotSeparated>
                }
                right={<MoneyAmount value={account.balance} tone="ink" />}
                // Only owners and managers may see the entries of an account.
                onClick={mayMove ? () => setSheet({ name: 'book', account }) : undefined}
              />
            ))}
          </CardList>
        )}
        {accounts?.filter(isWronglyNegative).map((account) => (
          <NegativeBalanceNotice
            key={account.id}
            text={fillIn(pick('cash.belowZero'), { name: pick(nameOf(account)) })}
            onSetOpeningBalance={isOwner ? () => setSheet({ name: 'edit', account }) : undefined}
          />
        ))}
        {mayMove && accounts && accounts.length > 1 && (
          <WithHelp help="accounts.move">
            <Button
              type="button"
              variant="secondary"
              full
              text="cash.move"
              icon={<ArrowLeftRight size={20} />}
              onClick={() => setSheet({ name: 'move' })}
            />
          </WithHelp>
        )}
        {mayMove && accounts && <AccountTransfers />}
      </div>

      {sheet?.name === 'add' && (
        <AddAccountSheet values={newAccount} onChange={setNewAccount} onClose={close} />
      )}
      {sheet?.name === 'move' && <MoveMoneySheet accounts={accounts ?? []} onClose={close} />}
      {sheet?.name === 'edit' && <EditAccountSheet account={sheet.account} onClose={close} />}
      {sheet?.name === 'book' && (
        <AccountBookSheet
          account={sheet.account}
          onEdit={isOwner ? () => setSheet({ name: 'edit', account: sheet.account }) : undefined}
          onClose={close}
        />
      )}
    </>
  )
}

/** Whether an account has a negative balance by mistake. The account for cheques may be negative until the bank has paid them. */
const isWronglyNegative = ({ balance, kind }: CashAccount) =>
  balance < 0 && kind !== 'cheque' && kind !== 'remittance'

/**
 * Explains a negative balance and offers the remedy, an opening balance. Who sees the notice may
 * not be allowed to set it, so there is always either a button or a line saying who can.
 */
function NegativeBalanceNotice({
  text,
  onSetOpeningBalance,
}: {
  /**
   * Already translated, with the account's name filled in.
   */
  text: string
  /**
   * `undefined` for everyone but the owner.
   */
  onSetOpeningBalance: (() => void) | undefined
}) {
  const { pick } = useUiLanguage()
  return (
    <Notice tone="payable" help="accounts.opening">
      <p>{text}</p>
      {onSetOpeningBalance ? (
        <Button
          type="button"
          variant="secondary"
          size="md"
          full
          text="cash.setOpening"
          onClick={onSetOpeningBalance}
        />
      ) : (
        <p>{pick('cash.ownerSets')}</p>
      )}
    </Notice>
  )
}
