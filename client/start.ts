import './foundation/look/theme.css'
import { importWithRetry, isImportError } from './foundation/connection/importWithRetry.ts'
import { prefetchScreen } from './foundation/connection/prefetchScreen.ts'
import { prefetch } from './foundation/connection/queries.ts'
import { cachePersister } from './foundation/connection/queryCache.ts'
import { keepMeFresh } from './foundation/connection/refreshMe.ts'
import { useSession } from './foundation/connection/session.ts'
import { loadLanguage } from './foundation/text/dictionary.ts'
import { translator } from './foundation/text/translator.ts'
import { loadScreenFile, type ScreenFile, screenFileOf, shopScreens } from './screens.ts'

/*
 * The page's first file, and a small one. A slow line must not wait for a slow phone: the app, the reader's texts, the screen
 * of this address and what every screen asks first are all on their way before the first of them is worked through.
 */

const isSignedIn = useSession.getState().accessToken !== null

/** The files of the screen to which this address leads. */
function firstFiles(): ScreenFile[] {
  const file = screenFileOf(location.pathname)
  if (!file) return []
  if (!(file in shopScreens)) return [file]
  return isSignedIn ? ['frame', file] : [location.pathname === '/' ? 'site' : 'signin']
}

// The session has read what this device keeps when it was imported.
cachePersister.restore()
const app = Promise.all([
  importWithRetry(() => import('./main.tsx')),
  loadLanguage(translator.language),
  // Drawn before its screen has come, the app would show a sign of waiting, and not take it away for 300 ms.
  ...firstFiles().map((file) => loadScreenFile(file).catch(() => {})),
])
if (isSignedIn) {
  void prefetch('/api/v1/shops/current')
  prefetchScreen(location.pathname)
}
keepMeFresh()
app.then(
  ([{ renderApp }]) => renderApp(),
  (error) => {
    // What else fails would do so after every reload: this browser can't read it.
    if (isImportError(error)) location.reload()
    else document.getElementById('too-old')!.hidden = false
  },
)
