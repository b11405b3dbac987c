import { Activity, useState } from 'react'
import { useSearchParams } from 'react-router'
import { useSession } from '../../foundation/connection/session.ts'
import { PageHeader, SegmentedChoice } from '../../foundation/kit/index.ts'
import { MessageList } from './MessageList.tsx'
import { NotificationSettingsTab } from './NotificationSettingsTab.tsx'

/** Lists the shop's messages. The owner can also set which messages are written. */
export function NotificationsPage() {
  const isOwner = useSession((session) => session.me?.user.role === 'owner')
  const [params, setParams] = useSearchParams()
  const showsSettings = isOwner && params.get('tab') === 'settings'
  const [hasOpenedSettings, setOpenedSettings] = useState(showsSettings)
  if (showsSettings && !hasOpenedSettings) setOpenedSettings(true)
  return (
    <>
      <PageHeader title={showsSettings ? 'notif.title' : 'notif.queue'} help="more.tile.notifications" />
      <div className="space-y-4">
        {isOwner && (
          <SegmentedChoice
            options={[
              { value: false, text: 'notif.queue' },
              { value: true, text: 'notif.settingsTab' },
            ]}
            value={showsSettings}
            onChange={(isSettingsChosen) =>
              setParams(isSettingsChosen ? { tab: 'settings' } : {}, { replace: true })
            }
          />
        )}
        {hasOpenedSettings && (
          // Hidden instead of removed, so that unsaved settings are kept while the owner looks at the messages.
          <Activity mode={showsSettings ? 'visible' : 'hidden'}>
            <NotificationSettingsTab />
          </Activity>
        )}
        {!showsSettings && <MessageList onlyFailed={params.get('failed') === 'true'} />}
      </div>
    </>
  )
}
