/*
 * Loads the sign-ins of the last days, sorts them into three sections and lets the user end a
 * session after confirming it. The chosen number of days is part of the request, so another choice
 * loads another list. A row only reports that its session should end. The page keeps that session
 * in `sessionToEnd`, and the sheet opened by it sends the request and closes itself when that has
 * succeeded.
 */
import { useMutation } from '@tanstack/react-query'
import { History, LogOut, Monitor, Smartphone } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { LoginSession } from '../../../contract/users/security.ts'
import { useShopQuery, waitForRefresh } from '../../foundation/connection/queries.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { localDate } from '../../foundation/format/index.ts'
import {
  Badge,
  BottomSheet,
  Button,
  CardList,
  ChipButton,
  ChoiceChips,
  EmptyNote,
  ErrorNote,
  LoadState,
  PageHeader,
  Section,
  Text,
  tints,
} from '../../foundation/kit/index.ts'
import { withPeriod } from '../../foundation/periodFromUrl.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { DeviceEntry, LabelledTime } from './DeviceEntry.tsx'
import { deviceName, isPhone, timeAgo } from './signIns.ts'

/**
 * The order matters twice: the sections appear in it, and `findSessionGroup` picks from it by
 * position. The entries also serve as the titles of the sections.
 */
const sessionGroups = ['logins.onlineNow', 'logins.loggedIn', 'logins.ended'] as const
/**
 * The end is tested first, so a session with `ended_at` lands in `logins.ended` even if `online`
 * is still true. For a session that has not ended, online gives position 0 and offline gives
 * position 1.
 */
const findSessionGroup = ({ online, ended_at }: LoginSession) => sessionGroups[ended_at ? 2 : online ? 0 : 1]

/** Lists who is signed in on which device. The owner can end every session except the one that he is using. */
export function LoginActivityPage() {
  // The start value has to be one of the choices 1, 7 and 30, or no chip would be marked.
  const [days, setDays] = useState(7)
  const { data: signIns, error, refetch } = useShopQuery(`/api/v1/login-activity?days=${days}`)
  // Holds the session itself and not just a flag, because the sheet shows its user and device.
  // Setting it to `undefined` removes the sheet, and an error from a failed attempt goes with it.
  const [sessionToEnd, setSessionToEnd] = useState<LoginSession>()
  return (
    <>
      <PageHeader title="logins.title" help="logins.page" />
      <div className="space-y-4">
        <ChoiceChips
          options={[1, 7, 30].map((n) => ({
            value: n,
            text: n === 1 ? 'logins.today' : withValues('logins.lastDays', { n }),
          }))}
          value={days}
          onChange={setDays}
        />
        {!signIns && <LoadState error={error} retry={refetch} />}
        {signIns?.length === 0 && <EmptyNote text="logins.none" />}
        {sessionGroups.map((group) => {
          // While the list is loading, `signIns` is undefined and each group gets an empty array.
          // Empty groups draw no section, so only `LoadState` is visible then.
          const rows = signIns?.filter((signIn) => findSessionGroup(signIn) === group) ?? []
          return (
            rows.length > 0 && (
              <Section key={group} title={group}>
                <CardList>
                  {rows.map((signIn) => (
                    <SignInRow key={signIn.id} signIn={signIn} onEnd={() => setSessionToEnd(signIn)} />
                  ))}
                </CardList>
              </Section>
            )
          )
        })}
      </div>
      {sessionToEnd && <EndSessionSheet signIn={sessionToEnd} onClose={() => setSessionToEnd(undefined)} />}
    </>
  )
}

/** Returns the period from the sign-in to the last use of a session, for the link to the activity log. */
const sessionPeriod = ({ started_at, last_seen_at }: LoginSession) => ({
  from: localDate(0, new Date(started_at)),
  to: localDate(0, new Date(last_seen_at)),
})

/**
 * The button for ending a session is missing on two kinds of rows: sessions that have already
 * ended, and the one on this device. The link to the activity log is there for each row. For a
 * session started on 3 March and last used on 5 March, it opens the log of that user from 3 to 5
 * March.
 */
function SignInRow({ signIn, onEnd }: { signIn: LoginSession; onEnd: () => void }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // `end_reason` matters only once `ended_at` is set. The value 'owner' gives the badge for a
  // session ended by the owner, and any other value is shown as an ordinary log-out.
  const { user_agent, online, this_device, ended_at, end_reason } = signIn
  return (
    <DeviceEntry
      user={signIn}
      device={deviceName(user_agent)}
      icon={isPhone(user_agent) ? <Smartphone size={20} /> : <Monitor size={20} />}
      isHighlighted={online}
      isEnded={ended_at !== null}
      badges={
        <>
          {this_device && <Badge text="logins.thisDevice" tone="ok" />}
          {online && <Badge text="logins.online" tone="ok" />}
          {ended_at && <Badge text={end_reason === 'owner' ? 'logins.endedByOwner' : 'logins.loggedOut'} />}
        </>
      }
      times={
        <>
          <span>
            <LabelledTime label="logins.since" at={signIn.started_at} /> ·{' '}
            {pick(`logins.method.${signIn.method}`)}
          </span>
          <span>
            {pick('logins.lastUsed')} {timeAgo(signIn.last_seen_at)}
          </span>
          {ended_at && <LabelledTime label="logins.endedAt" at={ended_at} />}
        </>
      }
    >
      <ChipButton
        text="logins.whatTheyDid"
        icon={<History size={16} />}
        onClick={() =>
          navigate(withPeriod(`/more/staff?tab=activity&who=${signIn.user_id}`, sessionPeriod(signIn)))
        }
      />
      {!ended_at && !this_device && (
        <ChipButton
          text="logins.end"
          icon={<LogOut size={16} />}
          tone={`border-transparent ${tints.payable}`}
          onClick={onEnd}
        />
      )}
    </DeviceEntry>
  )
}

/**
 * The sheet stays open when the request fails, so the error is visible and the same button can try
 * again.
 */
function EndSessionSheet({ signIn, onClose }: { signIn: LoginSession; onClose: () => void }) {
  // There are two success steps. TanStack Query runs `waitForRefresh` from this hook first,
  // waiting for it if it returns a promise, and only then calls the `onClose` given to `mutate`.
  // The button shows its progress until the first step is done.
  const endSession = useMutation({
    mutationFn: () => apiPost(`/api/v1/login-activity/${signIn.id}/end`, {}),
    onSuccess: waitForRefresh,
  })
  return (
    <BottomSheet open onClose={onClose} title="logins.endTitle">
      <div className="space-y-4">
        <Text text={{ en: `${signIn.user_name} · ${deviceName(signIn.user_agent)}` }} bold />
        <Text text="logins.endHint" tone="muted" />
        <ErrorNote error={endSession.error} />
        <Button
          type="button"
          full
          variant="danger"
          text="logins.end"
          loading={endSession.isPending}
          onClick={() => endSession.mutate(undefined, { onSuccess: onClose })}
        />
      </div>
    </BottomSheet>
  )
}
