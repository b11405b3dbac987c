import { Component, type ComponentType, lazy, type ReactNode, Suspense, useState } from 'react'
import { removeRecord, savedAnswers } from './foundation/connection/device.ts'
import { insist } from './foundation/connection/insist.ts'
import { LoadState } from './foundation/kit/index.ts'
import { findPage, loadFile, type ScreenFile, shopScreens } from './screens.ts'

interface ScreenProps {
  file: ScreenFile
  /** Under which its file exports it. */
  page: string
}

/** A screen, with a sign of waiting in its place until its file has come. Where the file is there, it is drawn at once. */
export const lazyPage = (props: ScreenProps) => <LazyPage key={`${props.file} ${props.page}`} {...props} />

function LazyPage({ file, page }: ScreenProps) {
  // As it was found when the screen opened: another component would begin anew.
  const [Page] = useState(() => findPage(file, page) ?? waitForPage(file, page))
  return (
    <ScreenBoundary>
      <Suspense fallback={<PageSpinner />}>
        <Page />
      </Suspense>
    </ScreenBoundary>
  )
}

const awaited = new Map<string, ComponentType>()
function waitForPage(file: ScreenFile, page: string): ComponentType {
  const name = `${file} ${page}`
  if (!awaited.has(name))
    awaited.set(
      name,
      lazy(async () => ({ default: (await loadFile(file))[page]! })),
    )
  return awaited.get(name)!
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
