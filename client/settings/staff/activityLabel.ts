import { keyOf, type TextValue, translator } from '../../foundation/text/translator.ts'

/** An action (`a`) or entity (`e`) of the log in words. One that only a newer server knows shows its own name. */
export function activityLabel(kind: 'a' | 'e', name: string): TextValue {
  const key = keyOf(`audit.${kind}.`, name)
  return translator.has(key) ? key : { en: name.replaceAll('_', ' ') }
}
