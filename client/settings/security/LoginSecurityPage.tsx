/*
 * Shows the security rules for staff and the devices by status, and sends each change to the
 * server straight away. The rules and devices on screen come from one query, and the page changes
 * no copy of them itself: a successful write is followed by `waitForRefresh`. All cards share one
 * `useSingleAction`, so they also share its progress and its error. Only the hours being typed,
 * the confirmation and the number of ended sessions are local state.
 */
import { useMutation } from '@tanstack/react-query'
import { Clock, LogOut, ShieldCheck, Smartphone } from 'lucide-react'
import { useState } from 'react'
import type { LoginSecurity, SecurityDevice } from '../../../contract/users/security.ts'
import { useShopQuery, waitForRefresh } from '../../foundation/connection/queries.ts'
import { apiPost, apiRequest } from '../../foundation/connection/requests.ts'
import {
  Alert,
  Badge,
  BottomSheet,
  Button,
  Card,
  CardList,
  Column,
  Columns,
  ErrorNote,
  LoadState,
  PageHeader,
  Section,
  Switch,
  Text,
  TimeField,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { DeviceEntry, LabelledTime } from './DeviceEntry.tsx'

type Rules = LoginSecurity['rules']

/** Shows the owner's two rules for the sign-ins of his staff, and the devices that have asked for his approval. */
export function LoginSecurityPage() {
  // Reload regularly, because the owner keeps this page open while a salesman signs in on a new phone.
  const { data, error, refetch } = useShopQuery('/api/v1/security', {
    // Before the first answer there is no `security`, so this gives false. Later it follows the
    // rule itself: with approval switched off, no new requests need watching.
    pollWhile: (security) => security?.rules.device_approval ?? false,
  })
  // Called once here and handed to each card. Separate calls in the cards would each have their
  // own error, and the `ErrorNote` below would miss them.
  const actions = useSingleAction()
  return (
    <>
      <PageHeader title="sec.title" help="sec.page" />
      {data ? (
        <Columns>
          <Column>
            <Card
              title="sec.devices"
              help="sec.devices"
              hint="sec.devicesHint"
              icon={<ShieldCheck size={22} />}
              right={
                <Switch
                  label="sec.devices"
                  busy={actions.busy === 'approval'}
                  value={data.rules.device_approval}
                  onChange={(device_approval) =>
                    actions.run('approval', () => saveRules({ device_approval }))
                  }
                />
              }
            >
              {data.rules.device_approval && <Badge text="sec.devicesOn" tone="ok" />}
            </Card>
            <HoursCard rules={data.rules} actions={actions} />
            <ErrorNote error={actions.error} />
          </Column>
          <Column>
            {deviceLists.map((list) => (
              <DeviceList
                key={list.status}
                list={list}
                devices={data.devices.filter(({ status }) => status === list.status)}
                actions={actions}
              />
            ))}
            <LogOutStaffCard actions={actions} />
          </Column>
        </Columns>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </>
  )
}

/** Runs one action at a time. `name` identifies the button that shows the progress. */
function useSingleAction() {
  // The name travels with the request as part of the mutation's variables, so the progress can be
  // matched to one button without any extra state.
  const write = useMutation({
    mutationFn: ({ sendRequest }: { name: string; sendRequest: () => Promise<unknown> }) => sendRequest(),
    onSuccess: waitForRefresh,
  })
  // The variables stay after the request has finished, so this still names the action that failed
  // when its error is shown. Before the first action it is undefined.
  const lastAction = write.variables?.name
  return {
    lastAction,
    busy: write.isPending ? lastAction : undefined,
    error: write.error,
    // `onSuccess` runs after `waitForRefresh` and not at all after a failure. The name must differ
    // for each button, or several would show the progress together.
    run: (name: string, sendRequest: () => Promise<unknown>, onSuccess?: () => void) =>
      write.mutate({ name, sendRequest }, { onSuccess }),
  }
}
type Actions = ReturnType<typeof useSingleAction>

/**
 * Callers pass only the rules they mean to set: the switch for approval sends just
 * `device_approval`, while `HoursCard` always includes both times.
 */
const saveRules = (rules: Partial<Rules>) => apiRequest('PUT', '/api/v1/security/rules', rules)

function HoursCard({ rules, actions }: { rules: Rules; actions: Actions }) {
  // Contains only the times that the user has touched, laid over the saved rules. With 09:00 to
  // 21:00 saved, typing 22:00 as the end gives `{ hours_to: '22:00' }`, and the start still
  // follows the server when the data reloads.
  const [typedHours, setTypedHours] = useState<Partial<Rules>>({})
  const [isSaved, setSaved] = useState(false)
  const { hours_from, hours_to } = { ...rules, ...typedHours }
  // Compares values and not whether something was typed, so going back from 22:00 to the saved
  // 21:00 hides the save button again.
  const isChanged = hours_from !== rules.hours_from || hours_to !== rules.hours_to
  const change = (changes: Partial<Rules>) => {
    setSaved(false)
    setTypedHours({ ...typedHours, ...changes })
  }
  // Serves both the switch and the save button. The times on screen are sent in both cases, so
  // using the switch also saves times that were typed but not yet saved.
  const save = (name: string, changedRules?: Partial<Rules>) =>
    actions.run(
      name,
      () => saveRules({ ...changedRules, hours_from, hours_to }),
      () => {
        // The typed times are dropped only after success. After a failure they stay in the fields,
        // and the user can try again.
        setTypedHours({})
        // `isChanged` still has its value from the moment of saving, although the typed times are
        // being cleared. The message therefore appears when times were changed, but not when only
        // the switch was used.
        setSaved(isChanged)
      },
    )
  return (
    <Card
      title="sec.hours"
      help="sec.hours"
      hint="sec.hoursHint"
      icon={<Clock size={22} />}
      right={
        <Switch
          label="sec.hours"
          busy={actions.busy === 'hours'}
          value={rules.hours_on}
          onChange={(hours_on) => save('hours', { hours_on })}
        />
      }
    >
      <div className="grid grid-cols-2 gap-3">
        <TimeField label="sec.from" value={hours_from} onChange={(hours_from) => change({ hours_from })} />
        <TimeField label="sec.to" value={hours_to} onChange={(hours_to) => change({ hours_to })} />
      </div>
      {isChanged && (
        <Button
          type="button"
          full
          text="sec.saveHours"
          loading={actions.busy === 'times'}
          disabled={!hours_from || !hours_to}
          onClick={() => save('times')}
        />
      )}
      {isSaved && <Alert kind="success" text="sec.saved" />}
    </Card>
  )
}

// biome-ignore format: one list a line
const deviceLists = [
  { status: 'pending', title: 'sec.waiting', empty: 'sec.noneWaiting', timeLabel: 'sec.asked', buttons: [['approve', 'sec.allow'], ['reject', 'sec.no']] },
  { status: 'approved', title: 'sec.allowed', empty: 'sec.noneAllowed', timeLabel: 'sec.lastUsed', buttons: [['revoke', 'sec.takeBack']] },
  { status: 'rejected', title: 'sec.refusedList', empty: null, timeLabel: 'sec.refused', buttons: [['approve', 'sec.allow'], ['revoke', 'sec.forget']] },
] as const

/**
 * Chooses the time that belongs to the label of the list. An approved device that has not been
 * used yet has no `last_used_at`, so the time of the decision takes its place.
 */
const statusTime = ({ status, requested_at, last_used_at, decided_at }: SecurityDevice) =>
  ({ pending: requested_at, approved: last_used_at ?? decided_at, rejected: decided_at })[status]

interface ListProps {
  list: (typeof deviceLists)[number]
  devices: SecurityDevice[]
  actions: Actions
}

function DeviceList({ list: { status, title, empty, timeLabel, buttons }, devices, actions }: ListProps) {
  // Only the list of refused devices has `empty: null`, so it vanishes when there is nothing in
  // it. The other two stay and show their text for an empty list.
  if (!devices.length && !empty) return null
  // The number in the title appears only for waiting devices, because those are the ones that need
  // a decision.
  const hasPendingDevices = status === 'pending' && devices.length > 0
  return (
    <Section
      title={title}
      right={hasPendingDevices && <Badge text={{ en: String(devices.length) }} tone="warn" />}
    >
      <CardList>
        {!devices.length && empty && <Text text={empty} tone="muted" className="p-4" />}
        {devices.map((device) => (
          <DeviceEntry
            key={device.id}
            user={device}
            device={device.label ?? '—'}
            icon={<Smartphone size={20} />}
            isHighlighted={status === 'approved'}
            times={<LabelledTime label={timeLabel} at={statusTime(device)} />}
          >
            {buttons.map(([action, text]) => (
              <Button
                key={action}
                type="button"
                size="md"
                className="flex-1"
                variant={action === 'approve' ? 'primary' : 'secondary'}
                text={text}
                loading={actions.busy === `${action} ${device.id}`}
                onClick={() =>
                  actions.run(`${action} ${device.id}`, () =>
                    apiPost(`/api/v1/security/devices/${device.id}/${action}`, {}),
                  )
                }
              />
            ))}
          </DeviceEntry>
        ))}
      </CardList>
    </Section>
  )
}

function LogOutStaffCard({ actions }: { actions: Actions }) {
  const [isConfirming, setConfirming] = useState(false)
  // Stays undefined until a request has succeeded. The message tests for `undefined` and not for a
  // false value, so a result of 0 ended sessions is also reported.
  const [endedCount, setEndedCount] = useState<number>()
  const logOutStaff = () =>
    actions.run(
      'log out',
      async () => setEndedCount((await apiPost('/api/v1/security/logout-staff', {})).ended),
      () => setConfirming(false),
    )
  // Shared by two buttons that look the same: the one on the card only opens the sheet, and the
  // one in the sheet sends the request. `as const` keeps 'button' and 'danger' as exact values,
  // which the types of the props need.
  const buttonProps = { type: 'button', full: true, variant: 'danger', text: 'sec.logoutAllBtn' } as const
  return (
    <Card
      title="sec.logoutAll"
      help="sec.logoutAll"
      hint="sec.logoutAllHint"
      icon={<LogOut size={22} />}
      tone="payable"
    >
      <Button {...buttonProps} onClick={() => setConfirming(true)} />
      {endedCount !== undefined && <Alert kind="success" text={withValues('sec.ended', { n: endedCount })} />}
      <BottomSheet open={isConfirming} onClose={() => setConfirming(false)} title="sec.logoutAll">
        <div className="space-y-4">
          <Text text="sec.logoutConfirm" />
          {actions.lastAction === 'log out' && <ErrorNote error={actions.error} />}
          <Button {...buttonProps} loading={actions.busy === 'log out'} onClick={logOutStaff} />
        </div>
      </BottomSheet>
    </Card>
  )
}
