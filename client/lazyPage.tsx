import { Component, type ComponentType, lazy, type ReactNode, Suspense, useState } from 'react'
import { importWithRetry, isImportError } from './foundation/connection/importWithRetry.ts'
import { cachedAnswersKey, removeFromLocalStorage } from './foundation/connection/localStorage.ts'
import { checkForNewRelease, useIsAppOutdated } from './foundation/connection/newRelease.ts'
import { runWhenOnline } from './foundation/connection/online.ts'
import { sleep } from './foundation/connection/waitUntilIdle.ts'
import { LoadState } from './foundation/kit/index.ts'
import { findPage, loadScreenFile, type ScreenFile, shopScreens } from './screens.ts'

interface ScreenProps {
  file: ScreenFile
  /** The name under which the file exports the component. */
  page: string
}

/** Renders a page, with a spinner until its file is loaded. If the file is loaded already, the page is rendered immediately. */
export const lazyPage = (props: ScreenProps) => (
  <ScreenBoundary key={`${props.file} ${props.page}`}>
    <LazyPage {...props} />
  </ScreenBoundary>
)

function LazyPage({ file, page }: ScreenProps) {
  // Keep the same component while the page is open, because another one would reset its state.
  const [Page] = useState(() => findPage(file, page) ?? createLazyComponent(file, page))
  return (
    <Suspense fallback={<PageSpinner />}>
      <Page />
    </Suspense>
  )
}

const loadingComponents = new Map<string, ComponentType>()
function createLazyComponent(file: ScreenFile, page: string): ComponentType {
  const cacheKey = `${file} ${page}`
  if (!loadingComponents.has(cacheKey))
    loadingComponents.set(
      cacheKey,
      lazy(async () => {
        // If loading fails, the next visit tries again.
        const pages = await loadScreenFile(file).finally(() => loadingComponents.delete(cacheKey))
        return { default: pages[page]! }
      }),
    )
  return loadingComponents.get(cacheKey)!
}

/** The files that a shop may need offline. */
const filesToPreload = [...(Object.keys(shopScreens) as ScreenFile[]), 'signin', 'site', 'guides'] as const

/**
 * Loads all pages in the background, so that they open quickly and work offline. `signal`: also load the lists that forms need
 * offline, until this signal is aborted.
 */
export async function preloadApp(signal?: AbortSignal) {
  const loadWithRetry = async (tryLoading: () => Promise<unknown>) => {
    while (!signal?.aborted) {
      await new Promise<void>((resolve) => runWhenOnline(resolve))
      const isFinished = await tryLoading().then(
        () => true,
        // After an update, old files no longer exist, so stop trying.
        () => useIsAppOutdated.getState(),
      )
      if (isFinished) return
      await sleep(10_000)
    }
  }
  for (const file of filesToPreload) await loadWithRetry(() => loadScreenFile(file))
  if (!signal) return
  await loadWithRetry(async () => {
    const { keepOfflineListsFresh } = await importWithRetry(() => import('./offlineLists.ts'))
    void keepOfflineListsFresh(signal)
  })
}

/** Shows the error of a page that can't be loaded or rendered, so that the rest of the app keeps working. */
class ScreenBoundary extends Component<{ children: ReactNode }, { error: unknown }> {
  override state = { error: null }
  static getDerivedStateFromError = (error: unknown) => ({ error })

  /** A newer server may have left out a field that this page needs. Then offer to load the new release. */
  override componentDidCatch() {
    void checkForNewRelease()
  }

  override render() {
    if (this.state.error === null) return this.props.children
    return (
      <div className="mx-auto max-w-md p-4">
        <LoadState
          error={this.state.error}
          retry={isImportError(this.state.error) ? () => this.setState({ error: null }) : reloadWithoutCache}
        />
      </div>
    )
  }
}

function reloadWithoutCache() {
  // The error may come from an answer that was cached before an update. Delete the cached answers, or every reload would fail
  // again.
  removeFromLocalStorage(cachedAnswersKey)
  location.reload()
}

export function PageSpinner() {
  return (
    <div className="grid min-h-dvh place-items-center">
      <div className="size-10 animate-spin rounded-full border-4 border-line border-t-emerald" />
    </div>
  )
}
