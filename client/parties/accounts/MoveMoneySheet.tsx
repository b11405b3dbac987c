/*
 * Moves money between two of the shop's accounts. The form starts with the default account as the
 * source and another one as the target, and keeps the two different whenever the source changes.
 * Saving posts the transfer and closes the sheet once it has succeeded.
 */
import { useState } from 'react'
import type { CashAccount } from '../../../contract/money/accounts.ts'
import { findDefaultAccount } from '../../foundation/connection/reads.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  AmountField,
  BottomSheet,
  ChoiceChips,
  Form,
  SaveButton,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { nameOf } from '../../foundation/text/translator.ts'

export function MoveMoneySheet({ accounts, onClose }: { accounts: CashAccount[]; onClose: () => void }) {
  const [fromAccountId, setFromAccountId] = useState(() => findDefaultAccount(accounts)?.id)
  // Must come after `fromAccountId`, which it excludes. With Galla as the default and HBL next to
  // it, the form starts as Galla to HBL.
  const [toAccountId, setToAccountId] = useState(() => accounts.find(({ id }) => id !== fromAccountId)?.id)
  const [amount, setAmount] = useState('')
  const [note, setNote] = useState('')
  const transferMutation = useShopMutation('POST', () => '/api/v1/ledger/transfers')

  const accountOptions = accounts.map((account) => ({ value: account.id, text: nameOf(account) }))
  // The `!` on both ids holds because the save button is disabled while either is missing. It also
  // requires an amount above 0, which rules out an empty field (0) and text that isn't a number
  // (NaN).
  const save = () =>
    transferMutation.mutate(
      {
        from_account_id: fromAccountId!,
        to_account_id: toAccountId!,
        amount: Number(amount),
        note: note.trim() || null,
      },
      { onSuccess: onClose },
    )
  return (
    <BottomSheet open onClose={onClose} title="cash.move">
      <Form onSubmit={save}>
        <Text text="cash.moveHint" size="sm" tone="muted" />
        <ChoiceChips
          label="cash.from"
          help="accounts.from"
          options={accountOptions}
          value={fromAccountId}
          onChange={(id) => {
            setFromAccountId(id)
            // The new source disappears from the target chips. Without this reset it would remain
            // the target unseen, and the form could send a transfer from an account to itself.
            if (id === toAccountId) setToAccountId(undefined)
          }}
        />
        <ChoiceChips
          label="cash.to"
          help="accounts.to"
          options={accountOptions.filter(({ value }) => value !== fromAccountId)}
          value={toAccountId}
          onChange={setToAccountId}
        />
        <AmountField
          label="cash.amount"
          help="accounts.moveAmount"
          autoFocus
          value={amount}
          onChange={setAmount}
        />
        <TextField
          label="cash.note"
          help="common.notes"
          autoComplete="off"
          maxLength={300}
          value={note}
          onChange={setNote}
        />
        <SaveButton
          mutation={transferMutation}
          text="cash.moveNow"
          disabled={!fromAccountId || !toAccountId || !(Number(amount) > 0)}
        />
      </Form>
    </BottomSheet>
  )
}
