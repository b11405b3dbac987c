import { RefreshCw } from 'lucide-react'
import { useIsAppOutdated } from '../connection/newRelease.ts'
import { tints } from '../kit/index.ts'
import { useAnnouncement } from '../text/screenReader.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

/**
 * Offers to load the new release. The page doesn't reload by itself: the user may be typing something that has no draft, and a proxy
 * may still deliver the old page.
 */
export const NewReleaseBar = () => useIsAppOutdated() && <ReloadButton />

function ReloadButton() {
  const { pick, cls, dir } = useUiLanguage()
  useAnnouncement('app.newRelease')
  return (
    <button
      type="button"
      dir={dir}
      onClick={() => location.reload()}
      className={`no-print flex min-h-11 w-full items-center justify-center gap-3 px-4 py-1.5 text-start font-semibold hover:shade ${cls('sm')} ${tints.gold}`}
    >
      <RefreshCw size={18} className="shrink-0" />
      {pick('app.newRelease')}
    </button>
  )
}
