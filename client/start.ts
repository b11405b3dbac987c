import './foundation/look/theme.css'
import { importWithRetry, isImportError } from './foundation/connection/importWithRetry.ts'
import { prefetch } from './foundation/connection/queries.ts'
import { cachePersister } from './foundation/connection/queryCache.ts'
import { autoRefreshMe } from './foundation/connection/refreshMe.ts'
import { restoreChosenShop, useSession } from './foundation/connection/session.ts'
import { loadLanguage } from './foundation/text/dictionary.ts'
import { translator } from './foundation/text/translator.ts'
import { findScreenFile, loadScreenFile, type ScreenFile, shopScreens } from './screens.ts'

/*
 * The entry point of the client. It starts all first downloads at the same time, so that they don't wait for each other on a slow
 * connection: the app, the user's language, the page for this URL, and the first data.
 */

const isSignedIn = useSession.getState().accessToken !== null

/**
 * Lists the files of the page that opens first. The shop's pages need a signed-in user, so other visitors get the website or the
 * sign-in page instead.
 */
function listFilesOfFirstPage(): ScreenFile[] {
  const file = findScreenFile(location.pathname)
  if (!file) return []
  if (!(file in shopScreens)) return [file]
  return isSignedIn ? ['frame', file] : [location.pathname === '/' ? 'site' : 'signin']
}

// Restores the cached answers for the first render. This needs the session, because only the answers of the signed-in user are
// restored.
cachePersister.restore()
const downloads = Promise.all([
  importWithRetry(() => import('./main.tsx')),
  loadLanguage(translator.language),
  restoreChosenShop(),
  // Load the page before the first render. Otherwise React would show a spinner for at least 300 ms.
  ...listFilesOfFirstPage().map((file) => loadScreenFile(file).catch(() => {})),
])
if (isSignedIn) void prefetch('/api/v1/shops/current')
autoRefreshMe()
downloads.then(
  ([{ renderApp }]) => renderApp(),
  (error) => {
    // If a file couldn't be loaded, a reload may help. Any other error means that this browser is too old.
    if (isImportError(error)) location.reload()
    else document.getElementById('too-old')!.hidden = false
  },
)
