import { Component, lazy, type ReactNode, Suspense } from 'react'
import { removeRecord, savedAnswers } from './foundation/connection/device.ts'
import { insist } from './foundation/connection/insist.ts'
import { LoadState } from './foundation/kit/index.ts'
import { loadFile, type ScreenFile, shopScreens } from './screens.ts'

/** A screen by the name under which its file exports it. */
export function lazyPage(file: ScreenFile, name: string) {
  const Page = lazy(async () => ({ default: (await loadFile(file))[name]! }))
  return (
    <ScreenBoundary key={name}>
      <Suspense fallback={<PageSpinner />}>
        <Page />
      </Suspense>
    </ScreenBoundary>
  )
}

/** What a shop may need without internet. */
const neededAhead = [...(Object.keys(shopScreens) as ScreenFile[]), 'signin', 'site', 'guides'] as const

/**
 * Afterwards every screen opens at once, also without internet. What can't be had now is loaded when it is needed. For a
 * signed-in user the lists of the counter follow, until he leaves.
 */
export async function loadEverything(leaving?: AbortSignal) {
  try {
    for (const file of neededAhead) await loadFile(file)
    if (leaving) void (await insist(() => import('./readAhead.ts'))).keepReadingAhead(leaving)
  } catch {
    // As said above.
  }
}

/** A screen that can't be loaded or drawn says so in its own place, instead of taking the whole app with it. */
class ScreenBoundary extends Component<{ children: ReactNode }, { error: unknown }> {
  override state = { error: null }
  static getDerivedStateFromError = (error: unknown) => ({ error })

  override render() {
    if (this.state.error === null) return this.props.children
    return (
      <div className="mx-auto max-w-md p-4">
        <LoadState error={this.state.error} retry={startAnew} />
      </div>
    )
  }
}

function startAnew() {
  // A saved answer from before an update may be what can't be drawn: it would come back with every reload.
  removeRecord(savedAnswers)
  location.reload()
}

export function PageSpinner() {
  return (
    <div data-loading className="grid min-h-dvh place-items-center">
      <div className="size-10 animate-spin rounded-full border-4 border-line border-t-emerald" />
    </div>
  )
}
