import { Moon, Sun } from 'lucide-react'
import { useAppearance, useIsDark } from '../look/appearance.ts'

/**
 * Returns the label, icon and action to switch between the light and the dark theme. After that, the theme no longer follows the
 * device.
 */
export function useThemeSwitch() {
  const isDark = useIsDark()
  const setTheme = useAppearance((look) => look.setTheme)
  return isDark
    ? ({ icon: Sun, label: 'more.themeLight', change: () => setTheme('light') } as const)
    : ({ icon: Moon, label: 'more.themeDark', change: () => setTheme('dark') } as const)
}
