import { useSyncExternalStore } from 'react'
import { create } from 'zustand'
import { readFromLocalStorage, writeToLocalStorage } from '../connection/localStorage.ts'

export interface AppearanceSettings {
  theme: 'light' | 'dark' | 'system'
  /** The layout of the dashboard and the side panel. */
  dashboardLayout: 'classic' | 'tiles' | 'simple' | 'bold'
  palette: 'modern' | 'pro' | 'navy' | 'colorful'
  accent: 'auto' | 'emerald' | 'blue' | 'violet' | 'rose' | 'orange' | 'teal'
  text: 'normal' | 'large' | 'xl'
  corners: 'auto' | 'round' | 'soft' | 'square'
  font: 'auto' | 'inter' | 'manrope' | 'system'
}

export const appearanceDefaults: AppearanceSettings = {
  theme: 'light',
  dashboardLayout: 'classic',
  palette: 'colorful',
  accent: 'auto',
  text: 'normal',
  corners: 'auto',
  font: 'auto',
}

/** The available accent colours. `theme.css` applies them. */
export const accentColours: { name: Exclude<AppearanceSettings['accent'], 'auto'>; swatch: string }[] = [
  { name: 'emerald', swatch: '#1e6b45' },
  { name: 'blue', swatch: '#2563eb' },
  { name: 'violet', swatch: '#6d28d9' },
  { name: 'rose', swatch: '#be123c' },
  { name: 'orange', swatch: '#c2410c' },
  { name: 'teal', swatch: '#0f766e' },
]

interface Appearance extends AppearanceSettings {
  setTheme: (theme: AppearanceSettings['theme']) => void
  /** Changes some fields and keeps the others. */
  setLook: (changes: Partial<AppearanceSettings>) => void
  reset: () => void
}

const storageKey = 'veltora.look'

/** The appearance of the app on this device. It isn't sent to the server. */
export const useAppearance = create<Appearance>()((set) => ({
  ...appearanceDefaults,
  ...readFromLocalStorage<Partial<AppearanceSettings>>(storageKey),
  setTheme: (theme) => set({ theme }),
  setLook: (changes) => set(changes),
  reset: () => set(appearanceDefaults),
}))
useAppearance.subscribe((look) => void writeToLocalStorage(storageKey, look))

const darkModeQuery = globalThis.matchMedia?.('(prefers-color-scheme: dark)')
const onDeviceThemeChange = (listener: () => void) => {
  const controller = new AbortController()
  darkModeQuery?.addEventListener('change', listener, { signal: controller.signal })
  return () => controller.abort()
}

const isDark = (theme: AppearanceSettings['theme']) =>
  theme === 'dark' || (theme === 'system' && Boolean(darkModeQuery?.matches))

/** Whether the screen is dark, because the user or the device has set it. */
export function useIsDark(): boolean {
  const theme = useAppearance((look) => look.theme)
  return useSyncExternalStore(onDeviceThemeChange, () => isDark(theme))
}

/** Applies the appearance to the page, now and after every change. Called once, before the first render. */
export function applyAppearance() {
  const apply = () => {
    const { theme, palette, accent, text, corners, font } = useAppearance.getState()
    const root = document.documentElement
    Object.assign(root.dataset, {
      theme: isDark(theme) ? 'dark' : 'light',
      palette,
      accent,
      text,
      corners,
      font,
    })
  }
  apply()
  useAppearance.subscribe(apply)
  onDeviceThemeChange(apply)
}
