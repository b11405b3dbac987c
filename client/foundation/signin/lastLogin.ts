import type { Me } from '../../../contract/users/users.ts'
import { readRecord, removeRecord, writeRecord } from '../connection/localStorage.ts'

const place = 'veltora.lastLogin'

/** Who signed in last on this device: the login screen opens on his PIN. */
export interface LastLogin {
  phone: string
  name: string
  hasPin: boolean
}

export const readLastLogin = () => readRecord<LastLogin>(place)

export function saveLastLogin({ user }: Pick<Me, 'user'>) {
  const lastLogin: LastLogin = { phone: user.phone, name: user.name, hasPin: user.has_pin }
  writeRecord(place, lastLogin)
}

export const clearLastLogin = () => removeRecord(place)
