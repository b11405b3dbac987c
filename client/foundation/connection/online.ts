import { create } from 'zustand'

/** Whether the server answered the last request. Before the first request, this is what the browser reports. */
export const useOnline = create<boolean>()(() => navigator.onLine ?? true)
export const isOnline = useOnline.getState
export const setOnline = (online: boolean) => useOnline.setState(online)

/** Makes sure that `action` runs with a connection: now, or as soon as the server answers again. */
export function runWhenOnline(action: () => unknown) {
  if (isOnline()) return action()
  const unsubscribe = useOnline.subscribe((online) => {
    if (!online) return
    unsubscribe()
    action()
  })
}

window.addEventListener('online', () => setOnline(true))
window.addEventListener('offline', () => setOnline(false))
