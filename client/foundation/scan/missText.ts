import { fill } from '../text/translator.ts'

const ofBranch = {
  en: 'This belongs to {{shop}}',
  roman: 'Yeh {{shop}} ka hai',
  ur: 'یہ {{shop}} کا ہے',
}

/** What a code is told to be that nothing of this shop goes by: nothing known, or another branch's phone or receipt. */
export function missText(branch: string | undefined) {
  if (!branch) return 'barcode.notFound'
  const say = (words: string) => fill(words, { shop: branch })
  return { en: say(ofBranch.en), roman: say(ofBranch.roman), ur: say(ofBranch.ur) }
}
