import './foundation/look/theme.css'
import { QueryClientProvider } from '@tanstack/react-query'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { unstable_HistoryRouter as HistoryRouter } from 'react-router'
import { openBrowserHistory } from './browserHistory.ts'
import { showReached } from './focusPlaces.ts'
import { heedNewRelease } from './foundation/connection/newRelease.ts'
import { keepOwnRecordFresh } from './foundation/connection/ownRecord.ts'
import { refreshShop } from './foundation/connection/queries.ts'
import { cachePersister, queryCache } from './foundation/connection/queryCache.ts'
import { heedBrowserBack } from './foundation/kit/sheetStack.ts'
import { heedLostFocus } from './foundation/kit/standIn.ts'
import { applyAppearance } from './foundation/look/appearance.ts'
import { copyWithoutMarks } from './foundation/text/marks.ts'
import { openRegion } from './foundation/text/spoken.ts'
import { translator } from './foundation/text/translator.ts'
import { onNewDay } from './foundation/today.ts'
import { Screens } from './routes.tsx'

// The session and the outbox have read what this device keeps when they were imported. Everything else that the first
// screen needs is put in place before it is drawn, so that nothing changes under the user's eyes.
applyAppearance()
translator.announce()
const browserHistory = openBrowserHistory()
heedBrowserBack(browserHistory.isUnderWay)
openRegion()
heedNewRelease()
cachePersister.restore()
document.addEventListener('copy', copyWithoutMarks)
document.addEventListener('keyup', showReached)
heedLostFocus()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <QueryClientProvider client={queryCache}>
      <HistoryRouter history={browserHistory}>
        <Screens />
      </HistoryRouter>
    </QueryClientProvider>
  </StrictMode>,
)
keepOwnRecordFresh()
// The server, too, reckons from today: what is overdue, sold today, promised for tomorrow.
onNewDay(() => void refreshShop())
