import { keyOf, type TextValue, translator } from '../../foundation/text/translator.ts'

/** An action (`a`) or entity (`e`) of the log in words. One that only a newer server knows shows its own name. */
export function activityLabel(kind: 'a' | 'e', name: string): TextValue {
  const key = keyOf(`audit.${kind}.`, name)
  return translator.has(key) ? key : { en: name.replaceAll('_', ' ') }
}

interface Logged {
  action: string
  entity: string
  ref?: string | null
}

const ofWholeShop = ['create', 'delete', 'restore', 'provider_visit']

/** What it was done to. The log has one name for a shop and its settings, and one for a khata and money moved between accounts. */
export function entityLabel({ action, entity, ref }: Logged): TextValue {
  if (entity === 'shop' && ofWholeShop.includes(action)) return 'activity.ofShop'
  if (entity === 'ledger_group' && (action === 'create' || ref?.startsWith('TRF-')))
    return 'activity.ofTransfer'
  return activityLabel('e', entity)
}
