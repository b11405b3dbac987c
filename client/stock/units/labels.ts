import type { Device } from '../../../contract/stock/devices.ts'
import {
  defaultFaults,
  defaultGrades,
  defaultSimTypes,
  isWrittenOff,
} from '../../../contract/stock/values.ts'
import { translator, withValues } from '../../foundation/text/translator.ts'

/* Texts for the details of a unit, in the language of the screen. Words that the shop has added are shown as typed. */

export const appleSimTypes = defaultSimTypes

const createLabelFunction = (builtInWords: readonly string[], textKeyPrefix: string) => (word: string) =>
  builtInWords.includes(word) ? translator.lookup(textKeyPrefix + word) : word

export const faultLabel = createLabelFunction(defaultFaults, 'fault.')
export const gradeLabel = createLabelFunction(defaultGrades, 'devx.grades.')
export const simTypeLabel = createLabelFunction(appleSimTypes, 'devx.simType.')

export const faultList = (faults: readonly string[]) => faults.map(faultLabel).join(', ')

/** Returns the SIM lock, such as "SIM locked · Verizon". Empty: it is unknown. */
export const simLockLabel = (unit: { sim_lock: string | null; sim_lock_carrier: string | null }) =>
  unit.sim_lock
    ? [translator.lookup(`simlock.${unit.sim_lock}`), unit.sim_lock_carrier].filter(Boolean).join(' · ')
    : ''

export const deviceTitle = (unit: { brand_name: string; model_name: string }) =>
  `${unit.brand_name} ${unit.model_name}`

export const deviceStatusLabel = (unit: Pick<Device, 'status' | 'lock_type'>) =>
  `stock.status.${isWrittenOff(unit) ? 'written_off' : unit.status}` as const

/** Says how many pieces of an item are on the bills of open repairs. */
export const piecesInRepairsText = (pieces: number) => withValues('items.inRepairs', { n: pieces })
