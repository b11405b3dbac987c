import { QueryClientProvider } from '@tanstack/react-query'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { unstable_HistoryRouter as HistoryRouter } from 'react-router'
import { createQueuedHistory } from './browserHistory.ts'
import { scrollToFocused } from './focusRestoration.ts'
import { checkForNewRelease, useIsAppOutdated } from './foundation/connection/newRelease.ts'
import { refreshShopData } from './foundation/connection/queries.ts'
import { queryCache } from './foundation/connection/queryCache.ts'
import { sleep, waitUntilIdle } from './foundation/connection/waitUntilIdle.ts'
import { ignoreRepeatedEnter } from './foundation/kit/enter.ts'
import { restoreLostFocus } from './foundation/kit/focusFallback.ts'
import { ignoreDoubleTaps } from './foundation/kit/sheetStack.ts'
import { applyAppearance } from './foundation/look/appearance.ts'
import { handleCopy } from './foundation/text/invisibleMarks.ts'
import { createLiveRegion } from './foundation/text/screenReader.ts'
import { ensureLanguage, translator, uiLanguages } from './foundation/text/translator.ts'
import { onNewDay } from './foundation/today.ts'
import { Screens } from './routes.tsx'

// Set up everything that affects the first render, so that nothing changes visibly afterwards.
applyAppearance()
translator.redrawTexts()
const browserHistory = createQueuedHistory()
ignoreRepeatedEnter()
createLiveRegion()
// If a file of the app can't be loaded, look for a new release. The server deletes the files of older releases after some time.
addEventListener('vite:preloadError', checkForNewRelease)
document.addEventListener('copy', handleCopy)
document.addEventListener('keyup', scrollToFocused)
restoreLostFocus()
ignoreDoubleTaps()

export function renderApp() {
  createRoot(document.getElementById('root')!).render(
    <StrictMode>
      <QueryClientProvider client={queryCache}>
        <HistoryRouter history={browserHistory}>
          <Screens />
        </HistoryRouter>
      </QueryClientProvider>
    </StrictMode>,
  )
  // At midnight, load all data again, because the server calculates it for today: overdue payments, today's sales and so on.
  onNewDay(() => void refreshShopData())
  void loadAllLanguages()
}

/** Loads all languages, so that switching works immediately and offline. */
async function loadAllLanguages() {
  // Let the first page load first.
  await sleep(2_000)
  for (const language of uiLanguages) {
    do await waitUntilIdle()
    while (!(await ensureLanguage(language)) && !useIsAppOutdated.getState())
  }
}
