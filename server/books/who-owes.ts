import type { Paisa } from '../../contract/money.ts'
import type { BilingualText, Paper } from '../core/documents/paper.ts'
import type { Khata } from './khata.ts'

/** The balance of a khata as a sentence, for the last line of a paper: nobody should have to know what a minus sign means. */
export function describeWhoOwes(
  paper: Paper,
  { name, name_ur }: Pick<Khata, 'name' | 'name_ur'>,
  balance: Paisa,
): BilingualText {
  const [amount, urduName] = [paper.formatPaisa(Math.abs(balance)), name_ur || name]
  if (balance > 0)
    return { en: `${name} owes the shop ${amount}.`, ur: `${urduName} نے دکان کو ${amount} دینے ہیں۔` }
  if (balance < 0)
    return { en: `The shop owes ${amount} to ${name}.`, ur: `دکان نے ${urduName} کو ${amount} دینے ہیں۔` }
  return { en: 'The khata is clear: nobody owes anything.', ur: 'کھاتہ صاف ہے: کچھ لینا دینا باقی نہیں۔' }
}
