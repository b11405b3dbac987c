import { Component, type ComponentType, lazy, type ReactNode } from 'react'
import { removeRecord, savedAnswers } from './foundation/connection/device.ts'
import { LoadState } from './foundation/kit/index.ts'

type Pages = typeof import('./pages.ts')

let pages: Promise<Pages> | undefined
/** Loads the screens once for the whole page load. */
export function loadPagesModule(): Promise<Pages> {
  pages ??= import('./pages.ts')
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
    <div className="grid min-h-dvh place-items-center">
      <div className="size-10 animate-spin rounded-full border-4 border-line border-t-emerald" />
    </div>
  )
}
