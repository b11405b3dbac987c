/*
 * Shows whether this device can sign in by fingerprint, with a button to switch it, and below that
 * the user's keys with a button to remove each. Two sources are combined: the list of keys from
 * the server, and the flag and key id that this device keeps for itself. Both ways of ending a key
 * wait for the queries to refresh, so that the two sources are compared again with current data. A
 * device whose key has vanished from a fresh list is treated as switched off.
 */
import { useMutation } from '@tanstack/react-query'
import { Fingerprint, Trash2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { FingerprintKey, FingerprintStatus } from '../../../contract/users/users.ts'
import { useShopQuery, waitForRefresh } from '../../foundation/connection/queries.ts'
import { ApiError, apiRequest } from '../../foundation/connection/requests.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Alert,
  Button,
  Card,
  DotSeparated,
  ErrorNote,
  ListRow,
  LoadState,
  Notice,
  Text,
} from '../../foundation/kit/index.ts'
import {
  disableFingerprint,
  enrolFingerprint,
  fingerprintAvailable,
  fingerprintOn,
  readFingerprintKeyId,
  setFingerprintOn,
} from '../../foundation/signin/fingerprint.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Turns signing in by fingerprint on or off for this device. Also lists the fingerprint keys on the user's other devices. */
export function FingerprintCard() {
  // The query can still hold older data while it fetches again or after a failed fetch. That is
  // why isFetching and error are passed on as isListFresh, and not just the list.
  const { data, error, refetch, isFetching } = useShopQuery('/api/v1/auth/fingerprint')
  // One mutation serves all rows, so while one key is being removed, the buttons of the others are
  // disabled as well.
  const removeKey = useMutation({
    async mutationFn({ id }: FingerprintKey) {
      await apiRequest('DELETE', `/api/v1/auth/fingerprint/keys/${id}`)
      // Runs only after the server has deleted the key: if the request throws, this device keeps
      // its flag. Keys of other devices leave the flag alone.
      if (id === readFingerprintKeyId()) setFingerprintOn(false)
      // Awaiting the refresh keeps the mutation pending, and the buttons disabled, until it has
      // finished.
      await waitForRefresh()
    },
  })
  // Data goes before the error, so a failed reload doesn't hide a list that was loaded earlier.
  // The keys are rendered outside the switch, so they can be removed even where the switch shows
  // only an explanation.
  return (
    <Card title="fp.title" icon={<Fingerprint size={22} />} help="more.fingerprint">
      {data ? (
        <FingerprintSwitch {...data} isListFresh={!isFetching && !error} />
      ) : (
        error && <LoadState error={error} retry={refetch} />
      )}
      {Boolean(data?.keys.length) && (
        <ul className="divide-y divide-line rounded-control border border-line">
          {data?.keys.map((key) => (
            <KeyRow
              key={key.id}
              fingerprintKey={key}
              disabled={removeKey.isPending}
              onRemove={() => removeKey.mutate(key)}
            />
          ))}
        </ul>
      )}
      <ErrorNote error={removeKey.error} />
    </Card>
  )
}

function FingerprintSwitch({ allowed, keys, isListFresh }: FingerprintStatus & { isListFresh: boolean }) {
  // Until the device has answered, assume that it has a fingerprint sensor.
  const [hasSensor, setHasSensor] = useState(true)
  // Asks once, after the first render. The void operator drops the promise, since an effect may
  // return nothing but a cleanup function.
  useEffect(() => void fingerprintAvailable().then(setHasSensor), [])
  // Takes the wanted state as its argument and doesn't toggle, so the caller decides from what the
  // button currently shows.
  const switchFingerprint = useMutation({
    mutationFn: (turnsOn: boolean) => (turnsOn ? enrolFingerprint() : disableFingerprint()),
    onSuccess: waitForRefresh,
  })
  // The hooks above must run on every render, so these early returns may not move before them. A
  // missing permission is reported before a missing sensor.
  if (!allowed) return <Text text="fp.notAllowed" tone="muted" />
  // Compares with false and not just for a falsy value: where the browser doesn't define the
  // property, the text about the sensor is used.
  if (!hasSensor)
    return <Text text={window.isSecureContext === false ? 'fp.needsHttps' : 'fp.noSensor'} tone="muted" />

  // Read anew on each render and not held in state, so a change on the device becomes visible when
  // something else renders this component again, such as the refreshed query.
  const keyId = readFingerprintKeyId()
  // True if this device's key was removed on the server. An outdated list doesn't prove that: the key may be new.
  const isKeyRemoved =
    fingerprintOn() && isListFresh && keyId !== null && !keys.some(({ id }) => id === keyId)
  // Example: the flag is on, this device holds the id "key" and the list is empty. During a fetch
  // that still counts as on; after a successful fetch it counts as off, and the button offers to
  // enrol again.
  const isOn = fingerprintOn() && !isKeyRemoved
  return (
    <>
      {isKeyRemoved && <Notice title="fp.keyGone" />}
      {isOn ? <Text text="fp.onHere" tone="emerald-deep" bold /> : <Text text="fp.explain" tone="muted" />}
      <Button
        type="button"
        full
        variant={isOn ? 'secondary' : 'primary'}
        icon={!isOn && <Fingerprint size={20} />}
        text={isOn ? 'fp.turnOff' : 'fp.turnOn'}
        loading={switchFingerprint.isPending}
        onClick={() => switchFingerprint.mutate(!isOn)}
      />
      {switchFingerprint.error && (
        <>
          {switchFingerprint.error instanceof ApiError ? (
            <ErrorNote error={switchFingerprint.error} />
          ) : (
            <Alert text="fp.cancelled" />
          )}
          {/* The technical error, for the person whom the user calls for help. */}
          <p dir="ltr" className="text-xs break-words text-muted">
            {switchFingerprint.error.message}
          </p>
        </>
      )}
    </>
  )
}

interface KeyProps {
  fingerprintKey: FingerprintKey
  disabled: boolean
  onRemove: () => void
}

/**
 * A key that was never used shows the date of its creation instead. The name is repeated in the
 * button's label, so that a screen reader can tell the rows apart.
 */
function KeyRow({ fingerprintKey: { name, kind, last_used_at, created_at }, disabled, onRemove }: KeyProps) {
  const { pick } = useUiLanguage()
  return (
    <li>
      <ListRow
        title={name}
        sub={
          <DotSeparated>
            {pick(kind === 'device' ? 'fp.app' : 'fp.website')}
            <span className="number">{formatDate(last_used_at ?? created_at)}</span>
          </DotSeparated>
        }
        right={
          <button
            type="button"
            aria-label={`${pick('fp.remove')}: ${name}`}
            disabled={disabled}
            onClick={onRemove}
            className="-me-2 flex min-h-11 shrink-0 items-center gap-1.5 rounded-control px-2 text-payable transition-colors hover:bg-payable-tint disabled:opacity-40"
          >
            <Trash2 size={16} />
            <Text text="fp.remove" size="sm" tone="inherit" bold />
          </button>
        }
      />
    </li>
  )
}
