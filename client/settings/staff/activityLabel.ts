import { buildTextKey, type TextValue, translator } from '../../foundation/text/translator.ts'

/**
 * Returns the text for an action or a kind of record (`entity`) in the activity log. If a newer server sends an unknown name, the
 * name itself is shown.
 */
export function activityLabel(kind: 'action' | 'entity', name: string): TextValue {
  const key = buildTextKey(kind === 'action' ? 'audit.a.' : 'audit.e.', name)
  return translator.has(key) ? key : { en: name.replaceAll('_', ' ') }
}

/** What the provider did to a whole shop, and not to its settings. */
const wholeShopActions = ['create', 'delete', 'restore', 'provider_visit']

/** Returns the name for the kind of record that was changed. */
export const entityLabel = ({ action, entity }: { action: string; entity: string }): TextValue =>
  entity === 'shop' && wholeShopActions.includes(action) ? 'activity.ofShop' : activityLabel('entity', entity)
