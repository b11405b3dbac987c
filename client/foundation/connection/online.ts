import { create } from 'zustand'

/** Whether the last request was answered, or what the browser says about its connection. */
export const useOnline = create<boolean>()(() => navigator.onLine ?? true)
export const isOnline = useOnline.getState
export const setOnline = (online: boolean) => useOnline.setState(online)

/** Now, or as soon as the server answers again. */
export function whenOnline(act: () => unknown) {
  if (isOnline()) return act()
  const leave = useOnline.subscribe((online) => {
    if (!online) return
    leave()
    act()
  })
}

window.addEventListener('online', () => setOnline(true))
window.addEventListener('offline', () => setOnline(false))
