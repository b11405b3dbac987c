import { useState } from 'react'
import type { CashAccount, CashAccountRequest } from '../../../contract/ledger/accounts.ts'
import { openedAccountKinds } from '../../../contract/ledger/books.ts'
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

interface NewAccount {
  kind: CashAccountRequest['kind']
  name: string
  accountNo: string
  opening: string
}
export const noAccount: NewAccount = { kind: 'easypaisa', name: '', accountNo: '', opening: '' }

const kinds = openedAccountKinds.map((value) => ({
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
  const add = useShopMutation('POST', () => '/api/v1/ledger/accounts')
  const set = (changes: Partial<NewAccount>) => onChange({ ...values, ...changes })
  const name = values.name.trim()
  const save = () => {
    add.mutate(
      {
        kind: values.kind,
        name,
        name_ur: null,
        account_no: values.accountNo.trim() || null,
        opening_balance: Number(values.opening),
      },
      {
        onSuccess() {
          onChange(noAccount)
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
          <SegmentedChoice options={kinds} value={values.kind} onChange={(kind) => set({ kind })} />
        </div>
        <TextField
          label="cash.name"
          help="accounts.name"
          autoComplete="off"
          maxLength={80}
          value={values.name}
          onChange={(name) => set({ name })}
        />
        <TextField
          dir="ltr"
          label="cash.accountNo"
          help="accounts.accountNo"
          autoComplete="off"
          maxLength={60}
          value={values.accountNo}
          onChange={(accountNo) => set({ accountNo })}
        />
        <AmountField
          label="cash.opening"
          help="accounts.opening"
          value={values.opening}
          onChange={(opening) => set({ opening })}
        />
        <SaveButton write={add} disabled={!name} />
      </Form>
    </BottomSheet>
  )
}

export function EditAccountSheet({ account, onClose }: { account: CashAccount; onClose: () => void }) {
  const shown = useUiLanguage().pick(nameOf(account))
  const [typed, setName] = useState(shown)
  const [opening, setOpening] = useState(String(account.opening_balance))
  const [opened] = useState(account)
  const change = useShopMutation('PATCH', () => `/api/v1/ledger/accounts/${account.id}`)
  const name = typed.trim()
  const save = () => {
    // The form may show the Urdu name. If the user hasn't changed it, keep the English name that is saved.
    const changes = { name: name === shown ? account.name : name, opening_balance: Number(opening) }
    change.mutate(changedFields(changes, opened), { onSuccess: onClose })
  }
  return (
    <BottomSheet open onClose={onClose} title="crud.editAccount">
      <Form onSubmit={save}>
        <TextField
          label="cash.name"
          help="accounts.name"
          autoComplete="off"
          maxLength={80}
          value={typed}
          onChange={setName}
        />
        <AmountField label="cash.opening" help="accounts.opening" value={opening} onChange={setOpening} />
        <SaveButton write={change} disabled={!name} />
      </Form>
    </BottomSheet>
  )
}
