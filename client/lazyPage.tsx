import { Component, type ComponentType, lazy, type ReactNode } from 'react'
import { removeRecord, savedAnswers } from './foundation/connection/device.ts'
import { LoadState } from './foundation/kit/index.ts'
import { insist, subjects } from './screens.tsx'

type Pages = typeof import('./pages.ts')

let pages: Promise<Pages> | undefined
/** Loads the screens once for the whole page load. */
export function loadPagesModule(): Promise<Pages> {
  pages ??= insist(() => import('./pages.ts')).catch((error) => {
    pages = undefined
    throw error
  })
  return pages
}

/** A screen by its name in `pages.ts`, loaded when it is first drawn. */
export function lazyPage(name: keyof Pages) {
  const Page = lazy(async () => ({ default: (await loadPagesModule())[name] as ComponentType }))
  return (
    <ScreenBoundary key={name}>
      <Page />
    </ScreenBoundary>
  )
}

/** Afterwards every screen opens at once, also without internet. What can't be had now is loaded when it is needed. */
export async function loadEverything() {
  try {
    await loadPagesModule()
    for (const load of subjects) await load()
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
