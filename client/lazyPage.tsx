import { Component, type ComponentType, lazy, type ReactNode, Suspense } from 'react'
import { removeRecord, savedAnswers } from './foundation/connection/device.ts'
import { LoadState } from './foundation/kit/index.ts'

/** What loads the screens that a shop may need without internet. */
const neededAhead: (() => Promise<unknown>)[] = []

/**
 * The screens of a subject, in a file of their own that is loaded when the first of them is drawn: nobody waits for those
 * that he did not open. Afterwards the others come `ahead`.
 */
export function lazyPages<Pages extends Record<string, ComponentType>>(
  file: () => Promise<Pages>,
  { ahead = true } = {},
) {
  const loadPagesModule = () => insist(file)
  if (ahead) neededAhead.push(loadPagesModule)
  return function lazyPage(name: keyof Pages & string) {
    const Page = lazy(async () => ({ default: (await loadPagesModule())[name] as ComponentType }))
    return (
      <ScreenBoundary key={name}>
        <Suspense fallback={<PageSpinner />}>
          <Page />
        </Suspense>
      </ScreenBoundary>
    )
  }
}

/**
 * Afterwards every screen opens at once, also without internet. What can't be had now is loaded when it is needed. For a
 * signed-in user the lists of the counter follow, until he leaves.
 */
export async function loadEverything(leaving?: AbortSignal) {
  try {
    for (const load of neededAhead) await load()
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

/** In a bazaar the connection breaks every few minutes, and is back a moment later. */
async function insist<Module>(load: () => Promise<Module>): Promise<Module> {
  for (let pause = 500; ; pause *= 2) {
    try {
      return await load()
    } catch (error) {
      if (pause > 4_000) throw error
      await new Promise((later) => setTimeout(later, pause))
    }
  }
}

export function PageSpinner() {
  return (
    <div data-loading className="grid min-h-dvh place-items-center">
      <div className="size-10 animate-spin rounded-full border-4 border-line border-t-emerald" />
    </div>
  )
}
