import { type ComponentType, lazy, Suspense } from 'react'

/** What loads the screens of each subject. */
export const subjects: (() => Promise<unknown>)[] = []

/**
 * The screens of a subject, in a file of their own that is loaded when the first of them is drawn. Those that a shop may
 * need without internet are also loaded `ahead`.
 */
export function screensOf<Screens extends Record<string, ComponentType>>(
  file: () => Promise<Screens>,
  { ahead = true } = {},
) {
  const load = () => insist(file)
  if (ahead) subjects.push(load)
  return (name: keyof Screens): ComponentType => {
    const Screen = lazy(async () => ({ default: (await load())[name] as ComponentType }))
    return () => (
      <Suspense fallback={<PageSpinner />}>
        <Screen />
      </Suspense>
    )
  }
}

/** In a bazaar the connection breaks every few minutes, and is back a moment later. */
export async function insist<Module>(load: () => Promise<Module>): Promise<Module> {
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
    <div className="grid min-h-dvh place-items-center">
      <div className="size-10 animate-spin rounded-full border-4 border-line border-t-emerald" />
    </div>
  )
}
