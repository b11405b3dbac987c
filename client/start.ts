import './foundation/look/theme.css'
import { readFirst } from './foundation/connection/firstReads.ts'
import { insist, isFileMissing } from './foundation/connection/insist.ts'
import { keepOwnRecordFresh } from './foundation/connection/ownRecord.ts'
import { readAhead } from './foundation/connection/queries.ts'
import { cachePersister } from './foundation/connection/queryCache.ts'
import { useSession } from './foundation/connection/session.ts'
import { loadLanguage } from './foundation/text/dictionary.ts'
import { translator } from './foundation/text/translator.ts'
import { fileAt, loadFile, type ScreenFile, shopScreens } from './screens.ts'

/*
 * The page's first file, and a small one. A slow line must not wait for a slow phone: the app, the reader's texts, the screen
 * of this address and what every screen asks first are all on their way before the first of them is worked through.
 */

const isSignedIn = useSession.getState().accessToken !== null

/** The files of the screen to which this address leads. */
function firstFiles(): ScreenFile[] {
  const file = fileAt(location.pathname)
  if (!file) return []
  if (!(file in shopScreens)) return [file]
  return isSignedIn ? ['frame', file] : [location.pathname === '/' ? 'site' : 'signin']
}

// The session has read what this device keeps when it was imported.
cachePersister.restore()
const app = Promise.all([
  insist(() => import('./main.tsx')),
  loadLanguage(translator.language),
  // Drawn before its screen has come, the app would show a sign of waiting, and not take it away for 300 ms.
  ...firstFiles().map((file) => loadFile(file).catch(() => {})),
])
if (isSignedIn) {
  void readAhead('/api/v1/shops/current')
  readFirst(location.pathname)
}
keepOwnRecordFresh()
app.then(
  ([{ drawApp }]) => drawApp(),
  (error) => {
    // What else fails would do so after every reload: this browser can't read it.
    if (isFileMissing(error)) location.reload()
    else document.getElementById('too-old')!.hidden = false
  },
)
