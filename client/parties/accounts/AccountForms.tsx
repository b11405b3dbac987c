/*
 * Holds the two forms for a money account: one adds an account, the other changes the name and
 * opening balance of an existing one. The draft of a new account belongs to the caller and comes
 * back through `onChange` at each change, whereas the edit form keeps its own state and loses it
 * when it closes. Both keep amounts as text until they are saved, refuse a blank name, and close
 * only when the server has accepted the request.
 */
import { useState } from 'react'
import type { CashAccount, CashAccountRequest } from '../../../contract/money/accounts.ts'
import { openableAccountKinds } from '../../../contract/money/books.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  AmountField,
  BottomSheet,
  FieldLabel,
  Form,
  SaveButton,
  SegmentedChoice,
  TextField,
} from '../../foundation/kit/index.ts'
import { changedFields } from '../../foundation/mergeChanges.ts'
import { nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/**
 * The fields as typed. `openingBalance` stays a string so that the field can be empty; it becomes
 * a number on saving.
 */
interface NewAccount {
  kind: CashAccountRequest['kind']
  name: string
  accountNo: string
  openingBalance: string
}
/**
 * Serves both as the first draft and as the value to which the draft returns after a save.
 */
export const emptyAccount: NewAccount = { kind: 'easypaisa', name: '', accountNo: '', openingBalance: '' }

/**
 * The label is a translation key made from the kind: `easypaisa` gives `pay.easypaisa`. `as const`
 * keeps the exact key as the type instead of widening it to `string`.
 */
const accountKindOptions = openableAccountKinds.map((value) => ({
  value,
  text: `pay.${value}` as const,
}))

interface AddProps {
  /** What the user has typed. It is still there when the sheet is opened again, until the account is saved. */
  values: NewAccount
  onChange: (values: NewAccount) => void
  onClose: () => void
}

export function AddAccountSheet({ values, onChange, onClose }: AddProps) {
  const createMutation = useShopMutation('POST', () => '/api/v1/ledger/accounts')
  // The caller replaces the whole draft, so the unchanged fields must be passed along with the
  // changed one.
  const changeValues = (changes: Partial<NewAccount>) => onChange({ ...values, ...changes })
  // Trimmed here because the save button needs it as well: a name of nothing but spaces counts as
  // empty and disables saving.
  const name = values.name.trim()
  // A blank account number is sent as null. A blank opening balance is sent as 0, because
  // `Number('')` is 0.
  const save = () => {
    createMutation.mutate(
      {
        kind: values.kind,
        name,
        name_ur: null,
        account_no: values.accountNo.trim() || null,
        opening_balance: Number(values.openingBalance),
      },
      {
        // The draft is emptied only on success. After a failed request the sheet stays open with
        // all that was typed.
        onSuccess() {
          onChange(emptyAccount)
          onClose()
        },
      },
    )
  }
  return (
    <BottomSheet open onClose={onClose} title="cash.new">
      <Form onSubmit={save}>
        <div>
          <FieldLabel label="cash.kind" help="accounts.kind" />
          <SegmentedChoice
            options={accountKindOptions}
            value={values.kind}
            onChange={(kind) => changeValues({ kind })}
          />
        </div>
        <TextField
          label="cash.name"
          help="accounts.name"
          autoComplete="off"
          maxLength={80}
          value={values.name}
          onChange={(name) => changeValues({ name })}
        />
        <TextField
          dir="ltr"
          label="cash.accountNo"
          help="accounts.accountNo"
          autoComplete="off"
          maxLength={60}
          value={values.accountNo}
          onChange={(accountNo) => changeValues({ accountNo })}
        />
        <AmountField
          label="cash.opening"
          help="accounts.opening"
          value={values.openingBalance}
          onChange={(openingBalance) => changeValues({ openingBalance })}
        />
        <SaveButton mutation={createMutation} disabled={!name} />
      </Form>
    </BottomSheet>
  )
}

export function EditAccountSheet({ account, onClose }: { account: CashAccount; onClose: () => void }) {
  const shownName = useUiLanguage().pick(nameOf(account))
  const [typedName, setTypedName] = useState(shownName)
  const [openingBalance, setOpeningBalance] = useState(String(account.opening_balance))
  // Keeps the account as it was when the form opened, so that saving compares with the values the
  // user started from, even if the prop changes meanwhile.
  const [initialAccount] = useState(account)
  const changeMutation = useShopMutation('PATCH', () => `/api/v1/ledger/accounts/${account.id}`)
  const name = typedName.trim()
  const save = () => {
    // The form may show the Urdu name. If the user hasn't changed it, keep the English name that is saved.
    const changes = {
      name: name === shownName ? account.name : name,
      opening_balance: Number(openingBalance),
    }
    // If the user only raises the opening balance from 0 to 5000, `name` equals the saved name
    // here, and `opening_balance` is the one field that differs.
    changeMutation.mutate(changedFields(changes, initialAccount), { onSuccess: onClose })
  }
  return (
    <BottomSheet open onClose={onClose} title="crud.editAccount">
      <Form onSubmit={save}>
        <TextField
          label="cash.name"
          help="accounts.name"
          autoComplete="off"
          maxLength={80}
          value={typedName}
          onChange={setTypedName}
        />
        <AmountField
          label="cash.opening"
          help="accounts.opening"
          value={openingBalance}
          onChange={setOpeningBalance}
        />
        <SaveButton mutation={changeMutation} disabled={!name} />
      </Form>
    </BottomSheet>
  )
}
