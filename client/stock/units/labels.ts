import type { Device } from '../../../contract/stock/devices.ts'
import {
  defaultFaults,
  defaultGrades,
  defaultSimTypes,
  isWrittenOff,
} from '../../../contract/stock/values.ts'
import { translator, withValues } from '../../foundation/text/translator.ts'

/*
 * A unit's particulars in the screen's language. A word of the shop's own is shown as the shop wrote it.
 */

export const appleSimTypes = defaultSimTypes

const labelAmong = (builtIn: readonly string[], prefix: string) => (word: string) =>
  builtIn.includes(word) ? translator.lookup(prefix + word) : word

export const faultLabel = labelAmong(defaultFaults, 'fault.')
export const gradeLabel = labelAmong(defaultGrades, 'devx.grades.')
export const simTypeLabel = labelAmong(appleSimTypes, 'devx.simType.')

export const faultList = (faults: readonly string[]) => faults.map(faultLabel).join(', ')

/** "SIM locked · Verizon", or nothing where it was never asked. */
export const simLockLabel = (unit: { sim_lock: string | null; sim_lock_carrier: string | null }) =>
  unit.sim_lock
    ? [translator.lookup(`simlock.${unit.sim_lock}`), unit.sim_lock_carrier].filter(Boolean).join(' · ')
    : ''

export const deviceTitle = (unit: { brand_name: string; model_name: string }) =>
  `${unit.brand_name} ${unit.model_name}`

/** Where a unit is. */
export const statusLabel = (unit: Pick<Device, 'status' | 'lock_type'>) =>
  `stock.status.${isWrittenOff(unit) ? 'written_off' : unit.status}` as const

/** Pieces of an item that no shelf has, though they are in stock: the phones wait for their owners. */
export const fittedWords = (pieces: number) => withValues('items.fitted', { n: pieces })
