import type { Me } from '../../../contract/users/users.ts'
import {
  readFromLocalStorage,
  removeFromLocalStorage,
  writeToLocalStorage,
} from '../connection/localStorage.ts'

const place = 'veltora.lastLogin'

/** The last user who signed in on this device. The login screen asks for his PIN. */
export interface LastLogin {
  phone: string
  name: string
  hasPin: boolean
}

export const readLastLogin = () => readFromLocalStorage<LastLogin>(place)

export function saveLastLogin({ user }: Pick<Me, 'user'>) {
  const lastLogin: LastLogin = { phone: user.phone, name: user.name, hasPin: user.has_pin }
  writeToLocalStorage(place, lastLogin)
}

export const clearLastLogin = () => removeFromLocalStorage(place)
