import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import type { TextKey } from '../texts/index.ts'

/** Gives `say`, the text of a key that a page puts together from its lists. */
export function useSay() {
  const { pick } = useUiLanguage()
  return (key: string) => pick(key as TextKey)
}

/** For the root of a page that is read rather than worked in. Sizes inside it name no line height of their own. */
export const useReadingFace = () => (useUiLanguage().ur ? 'urdu leading-[2.15]' : 'leading-[1.55]')

export const countList = (count: number) => Array.from({ length: count }, (_, index) => index + 1)
