import { fill } from '../text/translator.ts'

const ofBranch = {
  en: 'This is from {{shop}}',
  roman: 'Yeh {{shop}} ka hai',
  ur: 'یہ {{shop}} کا ہے',
}

/** What a code is told to be that nothing of this shop goes by: nothing known, or another branch's phone, receipt or repair slip. */
export function missText(branch: string | undefined) {
  if (!branch) return 'barcode.notFound'
  const say = (words: string) => fill(words, { shop: branch })
  return { en: say(ofBranch.en), roman: say(ofBranch.roman), ur: say(ofBranch.ur) }
}

/**
 * No other branch's paper can be added: its code is an address, or has a mark behind a dot. A phone can. Whoever bought it there
 * may sell it here, or it is here and only the other list says otherwise.
 */
export const mayAdd = (code: string, branch: string | undefined) => !branch || /^\w+$/.test(code)
