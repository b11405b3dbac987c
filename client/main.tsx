import { QueryClientProvider } from '@tanstack/react-query'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { unstable_HistoryRouter as HistoryRouter } from 'react-router'
import { openBrowserHistory } from './browserHistory.ts'
import { showReached } from './focusPlaces.ts'
import { noteFirstReads } from './foundation/connection/firstReads.ts'
import { heedNewRelease, useIsOutdated } from './foundation/connection/newRelease.ts'
import { refreshShop } from './foundation/connection/queries.ts'
import { queryCache } from './foundation/connection/queryCache.ts'
import { pause, quietMoment } from './foundation/connection/quietMoment.ts'
import { countHeldEnterOnce } from './foundation/kit/enter.ts'
import { heedBrowserBack, heedDoubleTaps } from './foundation/kit/sheetStack.ts'
import { heedLostFocus } from './foundation/kit/standIn.ts'
import { applyAppearance } from './foundation/look/appearance.ts'
import { copyWithoutMarks } from './foundation/text/marks.ts'
import { openRegion } from './foundation/text/spoken.ts'
import { bringLanguage, translator, uiLanguages } from './foundation/text/translator.ts'
import { onNewDay } from './foundation/today.ts'
import { Screens } from './routes.tsx'

// What the first screen needs is put in place before it is drawn, so that nothing changes under the user's eyes.
applyAppearance()
translator.announce()
const browserHistory = openBrowserHistory()
heedBrowserBack(browserHistory.isUnderWay)
countHeldEnterOnce()
openRegion()
heedNewRelease()
document.addEventListener('copy', copyWithoutMarks)
document.addEventListener('keyup', showReached)
heedLostFocus()
heedDoubleTaps()

export function drawApp() {
  createRoot(document.getElementById('root')!).render(
    <StrictMode>
      <QueryClientProvider client={queryCache}>
        <HistoryRouter history={browserHistory}>
          <Screens />
        </HistoryRouter>
      </QueryClientProvider>
    </StrictMode>,
  )
  // The server, too, reckons from today: what is overdue, sold today, promised for tomorrow.
  onNewDay(() => void refreshShop())
  void goOnQuietly(location.pathname)
}

async function goOnQuietly(address: string) {
  // The first screen goes before.
  await pause(2_000)
  await quietMoment()
  if (address === location.pathname) noteFirstReads(address)
  // So that the language switches at once, also without a connection.
  for (const language of uiLanguages) {
    do await quietMoment()
    while (!(await bringLanguage(language)) && !useIsOutdated.getState())
  }
}
