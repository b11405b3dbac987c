import type { Party } from '../../contract/parties.ts'
import { defaultSettings, type ShopSettings } from '../../contract/settings/settings.ts'

export const shopSettings = (changes: Partial<ShopSettings> = {}): ShopSettings => ({
  name: 'shop',
  ...defaultSettings,
  ...changes,
})

/** A customer named Ali, with the given changes. */
export const aParty = (changes: Partial<Party> = {}): Party => ({
  id: 'ali',
  name: 'Ali',
  name_ur: null,
  phone: '03001234567',
  whatsapp: null,
  cnic: null,
  city: null,
  address: null,
  notes: null,
  kinds: ['customer'],
  wholesale: false,
  balance: 0,
  bills_balance: changes.balance ?? 0,
  ...changes,
})
