import { buildTextKey, type TextValue, translator } from '../../foundation/text/translator.ts'

/**
 * Returns the text for an action or a kind of record (`entity`) in the activity log. If a newer server sends an unknown name, the
 * name itself is shown.
 */
export function activityLabel(kind: 'action' | 'entity', name: string): TextValue {
  const key = buildTextKey(kind === 'action' ? 'audit.a.' : 'audit.e.', name)
  return translator.has(key) ? key : { en: name.replaceAll('_', ' ') }
}

interface LoggedAction {
  action: string
  entity: string
  ref?: string | null
}

const wholeShopActions = ['create', 'delete', 'restore', 'provider_visit']

/**
 * Returns the name for the kind of record that was changed. A `ledger_group` is either a transfer between accounts or an old
 * balance on a khata.
 */
export function entityLabel({ action, entity, ref }: LoggedAction): TextValue {
  if (entity === 'shop' && wholeShopActions.includes(action)) return 'activity.ofShop'
  if (entity === 'ledger_group' && (action === 'create' || ref?.startsWith('TRF-')))
    return 'activity.ofTransfer'
  return activityLabel('entity', entity)
}
