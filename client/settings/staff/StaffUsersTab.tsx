/*
 * Lists the users of the shop and lets them be added and changed in bottom sheets. One state value
 * decides which sheet is open: none, the form for a new user, or the sheet of an existing user.
 * The new-user form normally closes after saving, but it hands over to the user sheet when the
 * server reports that the login already existed. The user sheet has no common save button: role,
 * password and active state are each sent as their own change, and the server's reply becomes what
 * is shown.
 */
import { UserPlus } from 'lucide-react'
import { useState } from 'react'
import { maxPinLength, minPasswordLength } from '../../../contract/users/secrets.ts'
import type { StaffChange, StaffRequest, StaffUser } from '../../../contract/users/staff.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { digitsOnly, phoneForApi } from '../../foundation/format/index.ts'
import {
  Alert,
  Badge,
  BottomSheet,
  Button,
  ErrorNote,
  Form,
  ListRow,
  PhoneField,
  SaveButton,
  SegmentedChoice,
  Text,
  TextField,
  VirtualRows,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useVisibilityFilter } from '../../foundation/visibility.ts'
import { firstLetter } from './PersonCard.tsx'

export function StaffUsersTab() {
  const staff = useShopQuery('/api/v1/staff')
  // Without a loaded user both values are `undefined`, so the button for adding staff is hidden.
  const { id: myId, role } = useSession((session) => session.me?.user) ?? {}
  // `undefined` means that no sheet is open, `'new'` opens the empty form, and a user opens the
  // sheet of that user.
  const [openedUser, setOpenedUser] = useState<OpenedUser | 'new'>()
  const closeSheet = () => setOpenedUser(undefined)
  // The signed-in user's own row and rows of owners get no click handler, so they can't be opened
  // from this list. Passing `setOpenedUser` to the new-user sheet lets it replace itself with the
  // sheet of the user it has just added.
  return (
    <>
      {role === 'owner' && (
        <Button
          type="button"
          full
          text="staff.new"
          icon={<UserPlus size={20} />}
          onClick={() => setOpenedUser('new')}
        />
      )}
      <VirtualRows rows={staff.data} error={staff.error} retry={staff.refetch} keyOf={(user) => user.id}>
        {(user) => (
          <ListRow
            wrap
            icon={<span className="font-bold">{firstLetter(user.name)}</span>}
            title={user.name}
            sub={<span className="number">{user.phone}</span>}
            right={
              <span className="flex flex-col items-end gap-1 wide:flex-row">
                <Badge text={`staff.roles.${user.role}`} tone="ink" />
                {!user.is_active && <Badge text="staff.disabled" tone="bad" />}
              </span>
            }
            onClick={user.id === myId || user.role === 'owner' ? undefined : () => setOpenedUser(user)}
          />
        )}
      </VirtualRows>
      {openedUser === 'new' ? (
        <NewUserSheet onClose={closeSheet} onExistingUserAdded={setOpenedUser} />
      ) : (
        openedUser && <UserSheet openedUser={openedUser} onClose={closeSheet} />
      )}
    </>
  )
}

/** `kept_login`: the new user already works in another branch, and signs in with the same password as there. */
type OpenedUser = StaffUser & { kept_login?: true | undefined }
type StaffRole = StaffRequest['role']

/**
 * `owner` is not among the choices, so neither sheet can assign that role. The inner `as const`
 * keeps each text a literal key, such as `staff.roles.manager`, and not a plain string.
 */
const roleOptions = (['salesman', 'technician', 'manager'] as const).map((value) => ({
  value,
  text: `staff.roles.${value}` as const,
}))
const roleFieldProps = { label: 'staff.role', help: 'staff.role', options: roleOptions } as const

// `new-password` prevents the browser from filling in the owner's own password.
const newPasswordFieldProps = {
  type: 'password',
  dir: 'ltr',
  autoComplete: 'new-password',
  minLength: minPasswordLength,
} as const

function NewUserSheet({
  onClose,
  onExistingUserAdded,
}: {
  onClose: () => void
  onExistingUserAdded: (user: OpenedUser) => void
}) {
  const [name, setName] = useState('')
  const [phone, setPhone] = useState('')
  const [password, setPassword] = useState('')
  const [pin, setPin] = useState('')
  const [role, setRole] = useState<StaffRole>('salesman')
  const createUser = useShopMutation('POST', () => '/api/v1/staff')
  // An empty PIN is left out of the body instead of being sent as an empty string. The sheet
  // closes or changes only on success, so after a refusal it stays open with everything that was
  // typed.
  const save = () =>
    createUser.mutate(
      { name, phone: phoneForApi(phone), password, role, ...(pin && { pin }) },
      { onSuccess: (user) => (user.kept_login ? onExistingUserAdded(user) : onClose()) },
    )
  // The save button needs a name that is not just spaces, a phone number and a password of the
  // minimum length. The PIN is optional, and characters other than digits are dropped while
  // typing. Trimming serves only this check, and the name is sent as typed.
  return (
    <BottomSheet open onClose={onClose} title="staff.new">
      <Form onSubmit={save}>
        <TextField label="staff.name" help="staff.name" autoComplete="off" value={name} onChange={setName} />
        <PhoneField
          label="staff.phone"
          help="staff.phone"
          autoComplete="off"
          value={phone}
          onChange={setPhone}
        />
        <TextField
          {...newPasswordFieldProps}
          label="staff.password"
          help="staff.password"
          value={password}
          onChange={setPassword}
        />
        <TextField
          label="staff.pin"
          help="staff.pin"
          dir="ltr"
          inputMode="numeric"
          autoComplete="off"
          maxLength={maxPinLength}
          value={pin}
          onChange={(typedPin) => setPin(digitsOnly(typedPin))}
        />
        <SegmentedChoice {...roleFieldProps} value={role} onChange={setRole} />
        <SaveButton
          mutation={createUser}
          disabled={!name.trim() || !phone || password.length < minPasswordLength}
        />
      </Form>
    </BottomSheet>
  )
}

function UserSheet({ openedUser, onClose }: { openedUser: OpenedUser; onClose: () => void }) {
  const hasBranches = useVisibilityFilter()({ needs: 'branches' })
  // `openedUser` is a snapshot from the moment the sheet opened. This copy is replaced after each
  // save, so the title, role and active state must be read from it. `kept_login` is read from the
  // snapshot, so its message stays after later saves.
  const [user, setUser] = useState<StaffUser>(openedUser)
  const [password, setPassword] = useState('')
  // All controls of the sheet share this mutation. While one change is being saved, both buttons
  // show loading, and the note at the bottom shows the error of whichever change failed.
  const saveUser = useShopMutation('PATCH', () => `/api/v1/staff/${user.id}`)
  // Sends only the fields that changed. If the save fails, `user` is untouched, so the role choice
  // still shows the old role.
  const saveChanges = (changes: StaffChange) =>
    saveUser.mutate(changes, {
      onSuccess(savedUser) {
        // For example, after disabling a user the reply has `is_active: false`, so the red button
        // turns into the one that enables the user again.
        setUser(savedUser)
        // The field is emptied only when the password itself was saved. A half-typed password
        // survives a change of role.
        if (changes.password) setPassword('')
      },
    })
  // Tapping the role that is already set sends nothing. The password button stays disabled until
  // the minimum length is reached, so an empty password is not submitted with it.
  return (
    <BottomSheet open onClose={onClose} title={{ en: user.name }}>
      <div className="space-y-5">
        {openedUser.kept_login ? (
          <Alert kind="success" text="staff.keptLogin" />
        ) : (
          hasBranches && <Text text="staff.holdsEverywhere" size="sm" tone="muted" />
        )}
        <SegmentedChoice
          {...roleFieldProps}
          value={user.role as StaffRole}
          onChange={(role) => role !== user.role && saveChanges({ role })}
        />
        <Form focus={false} onSubmit={() => saveChanges({ password })}>
          <TextField
            {...newPasswordFieldProps}
            label="staff.resetPassword"
            help="staff.resetPassword"
            value={password}
            onChange={setPassword}
          />
          <Button
            type="submit"
            full
            variant="secondary"
            text="common.save"
            loading={saveUser.isPending}
            disabled={password.length < minPasswordLength}
          />
        </Form>
        <WithHelp help="staff.disable">
          <Button
            type="button"
            full
            variant={user.is_active ? 'danger' : 'primary'}
            text={user.is_active ? 'staff.disable' : 'staff.enable'}
            loading={saveUser.isPending}
            onClick={() => saveChanges({ is_active: !user.is_active })}
          />
        </WithHelp>
        <ErrorNote error={saveUser.error} />
      </div>
    </BottomSheet>
  )
}
