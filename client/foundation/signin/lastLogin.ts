import type { Me } from '../../../contract/users/users.ts'
import {
  readFromLocalStorage,
  removeFromLocalStorage,
  writeToLocalStorage,
} from '../connection/localStorage.ts'

const storageKey = 'veltora.lastLogin'

/** The last user who signed in on this device. The login screen asks for his PIN. */
interface LastLogin {
  phone: string
  name: string
  hasPin: boolean
}

export const readLastLogin = () => readFromLocalStorage<LastLogin>(storageKey)

export function saveLastLogin({ user }: Pick<Me, 'user'>) {
  const lastLogin: LastLogin = { phone: user.phone, name: user.name, hasPin: user.has_pin }
  writeToLocalStorage(storageKey, lastLogin)
}

export const clearLastLogin = () => removeFromLocalStorage(storageKey)
