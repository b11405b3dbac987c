import type { CashAccount } from '../../../contract/accounts.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

/** Gives an account's name as the screen's reader writes it. */
export function useAccountName() {
  const { ur } = useUiLanguage()
  return ({ name, name_ur }: Pick<CashAccount, 'name' | 'name_ur'>) => (ur && name_ur) || name
}
