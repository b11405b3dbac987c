import { Moon, Sun } from 'lucide-react'
import { useAppearance, useIsDark } from '../look/appearance.ts'

/** Names the other theme and changes to it. One that followed the device is fixed from then on. */
export function useThemeSwitch() {
  const dark = useIsDark()
  const setTheme = useAppearance((look) => look.setTheme)
  return dark
    ? ({ icon: Sun, label: 'more.themeLight', change: () => setTheme('light') } as const)
    : ({ icon: Moon, label: 'more.themeDark', change: () => setTheme('dark') } as const)
}
