import { Component, type ComponentType, lazy, type ReactNode, Suspense, useState } from 'react'
import { importWithRetry, isImportError } from './foundation/connection/importWithRetry.ts'
import { removeRecord, savedAnswersKey } from './foundation/connection/localStorage.ts'
import { useIsOutdated } from './foundation/connection/newRelease.ts'
import { whenOnline } from './foundation/connection/online.ts'
import { sleep } from './foundation/connection/waitUntilIdle.ts'
import { LoadState } from './foundation/kit/index.ts'
import { findPage, loadScreenFile, type ScreenFile, shopScreens } from './screens.ts'

interface ScreenProps {
  file: ScreenFile
  /** Under which its file exports it. */
  page: string
}

/** A screen, with a sign of waiting in its place until its file has come. Where the file is there, it is drawn at once. */
export const lazyPage = (props: ScreenProps) => (
  <ScreenBoundary key={`${props.file} ${props.page}`}>
    <LazyPage {...props} />
  </ScreenBoundary>
)

function LazyPage({ file, page }: ScreenProps) {
  // As it was found when the screen opened: another component would begin anew.
  const [Page] = useState(() => findPage(file, page) ?? waitForPage(file, page))
  return (
    <Suspense fallback={<PageSpinner />}>
      <Page />
    </Suspense>
  )
}

const awaited = new Map<string, ComponentType>()
function waitForPage(file: ScreenFile, page: string): ComponentType {
  const name = `${file} ${page}`
  if (!awaited.has(name))
    awaited.set(
      name,
      lazy(async () => {
        // Whoever comes again asks again.
        const pages = await loadScreenFile(file).finally(() => awaited.delete(name))
        return { default: pages[page]! }
      }),
    )
  return awaited.get(name)!
}

/** What a shop may need without internet. */
const neededAhead = [...(Object.keys(shopScreens) as ScreenFile[]), 'signin', 'site', 'guides'] as const

/**
 * Afterwards every screen opens at once, also without internet. For a signed-in user the lists of the counter follow, until he
 * leaves. Each file fails by itself, and is asked for again once there is a connection.
 */
export async function preloadApp(leaving?: AbortSignal) {
  const load = async (bring: () => Promise<unknown>) => {
    while (!leaving?.aborted) {
      await new Promise<void>((online) => whenOnline(online))
      const isThere = await bring().then(
        () => true,
        // One that an update has taken away never comes.
        () => useIsOutdated.getState(),
      )
      if (isThere) return
      await sleep(10_000)
    }
  }
  for (const file of neededAhead) await load(() => loadScreenFile(file))
  if (!leaving) return
  await load(async () => {
    const { keepOfflineListsFresh } = await importWithRetry(() => import('./offlineLists.ts'))
    void keepOfflineListsFresh(leaving)
  })
}

/** A screen that can't be loaded or drawn says so in its own place, instead of taking the whole app with it. */
class ScreenBoundary extends Component<{ children: ReactNode }, { error: unknown }> {
  override state = { error: null }
  static getDerivedStateFromError = (error: unknown) => ({ error })

  override render() {
    if (this.state.error === null) return this.props.children
    return (
      <div className="mx-auto max-w-md p-4">
        <LoadState
          error={this.state.error}
          retry={isImportError(this.state.error) ? () => this.setState({ error: null }) : startAnew}
        />
      </div>
    )
  }
}

function startAnew() {
  // A saved answer from before an update may be what can't be drawn: it would come back with every reload.
  removeRecord(savedAnswersKey)
  location.reload()
}

export function PageSpinner() {
  return (
    <div data-loading className="grid min-h-dvh place-items-center">
      <div className="size-10 animate-spin rounded-full border-4 border-line border-t-emerald" />
    </div>
  )
}
