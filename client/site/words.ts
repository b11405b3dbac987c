import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import type { TextKey } from '../texts/index.ts'

/** Returns the function `getText`, which returns the text for a key. Unlike `pick`, it accepts keys that are built at run time. */
export function useTextByKey() {
  const { pick } = useUiLanguage()
  return (key: string) => pick(key as TextKey)
}

/** The CSS classes for the root of a page with long texts. Elements inside must set no line height of their own. */
export const useReadingFontClass = () => (useUiLanguage().ur ? 'urdu leading-[2.15]' : 'leading-[1.55]')

/** Returns the numbers from 1 to `count`. */
export const countList = (count: number) => Array.from({ length: count }, (_, index) => index + 1)
