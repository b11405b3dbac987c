import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import type { TextKey } from '../texts/index.ts'

/** Outdated texts, each with the key of the text that is shown instead. */
const replacementKeys: Record<string, TextKey> = {
  'landing.point1': 'landing.phones',
  'landing.point4': 'landing.scanners',
  'landing.unique.android.p1': 'landing.unique.android.versions',
  'landing.unique.offline.p2': 'landing.unique.offline.oneComputer',
  'landing.unique.verify.p1': 'landing.unique.verify.pending',
  'landing.unique.verify.p2': 'landing.unique.verify.whoSkipped',
  'landing.topic.used.a': 'landing.topic.used.skipped',
  'landing.guide.purchase.x3': 'landing.guide.purchase.check',
  'landing.guide.verify.x1': 'landing.guide.verify.status',
  'landing.guide.verify.x2': 'landing.guide.verify.skip',
  'landing.guide.barcodes.x2': 'landing.guide.barcodes.scanners',
  'landing.faq.verify.a': 'landing.faq.verify.skipped',
  'landing.new.windows.t': 'landing.new.windows.oneComputer',
  'landing.guide.devices.t': 'landing.guide.devices.everywhere',
}

/** Returns the function `say`, which returns the text for a key. Unlike `pick`, it accepts keys that are built at run time. */
export function useTextByKey() {
  const { pick } = useUiLanguage()
  return (key: string) => pick(replacementKeys[key] ?? (key as TextKey))
}

/** The CSS classes for the root of a page with long texts. Elements inside must set no line height of their own. */
export const useReadingFontClass = () => (useUiLanguage().ur ? 'urdu leading-[2.15]' : 'leading-[1.55]')

export const countList = (count: number) => Array.from({ length: count }, (_, index) => index + 1)
