import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import type { TextKey } from '../texts/index.ts'

/** Read in place of texts that promise more than there is, or name a bill's status by another word than its screens. */
const instead: Record<string, TextKey> = {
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
  'fguide.s7.r.2.1': 'fguide.s7.r.2.status',
  'fguide.s7.r.3.1': 'fguide.s7.r.3.status',
}

/** Gives `say`, the text of a key that a page puts together from its lists. */
export function useSay() {
  const { pick } = useUiLanguage()
  return (key: string) => pick(instead[key] ?? (key as TextKey))
}

/** For the root of a page that is read rather than worked in. Sizes inside it name no line height of their own. */
export const useReadingFontClass = () => (useUiLanguage().ur ? 'urdu leading-[2.15]' : 'leading-[1.55]')

export const countList = (count: number) => Array.from({ length: count }, (_, index) => index + 1)
