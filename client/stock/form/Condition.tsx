import { ShieldAlert } from 'lucide-react'
import { useState } from 'react'
import { deviceConditions, isImei, type PtaCheckResult, ptaAnswers } from '../../../contract/stock/values.ts'
import {
  FieldLabel,
  Notice,
  NumberField,
  OnOffField,
  SegmentedChoice,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { FormBlock } from '../units/FormBlock.tsx'
import { LockCheckFields, lockCheckHint } from '../units/LockCheckFields.tsx'
import { PtaCheckButton, PtaCheckSheet } from '../units/PtaCheck.tsx'
import type { LineProps } from './line.ts'
import { areCyclesInvalid, isBatteryInvalid, lockCheckError, needsCycles } from './rules.ts'
import { WordChips } from './Variants.tsx'

export function ConditionFields({ line, change }: LineProps) {
  const conditions = deviceConditions.filter((one) => one !== 'patched' || line.category === 'phone')
  return (
    <>
      <SegmentedChoice
        label="stock.conditionShort"
        help="device.condition"
        options={conditions.map((value) => ({ value, text: `stock.condition.${value}` as const }))}
        value={line.condition}
        onChange={(condition) => change({ condition })}
      />
      {line.condition === 'patched' && (
        <TextField
          label="stock.patchDetails"
          help="device.patch"
          required
          maxLength={1000}
          value={line.patch_details}
          onChange={(patch_details) => change({ patch_details })}
        />
      )}
      {line.condition !== 'box_pack' && (
        <NumberField
          label="devx.battery"
          help="device.battery"
          hint={line.category === 'laptop' ? 'stock.simTimeOptional' : 'devx.batteryHint'}
          decimals={0}
          error={isBatteryInvalid(line) ? 'devx.batteryBad' : undefined}
          value={line.battery_health}
          onChange={(battery_health) => change({ battery_health })}
        />
      )}
      {needsCycles(line) && (
        <NumberField
          label="devx.cycles"
          help="device.cycles"
          hint={line.category === 'phone' ? 'devx.whereCyclesStand' : 'stock.simTimeOptional'}
          decimals={0}
          error={areCyclesInvalid(line) ? 'devx.cyclesBad' : undefined}
          value={line.battery_cycles}
          onChange={(battery_cycles) => change({ battery_cycles })}
        />
      )}
    </>
  )
}

/** The fields for the PTA status, the SIM lock, and how long a SIM works. Only for units with an IMEI. */
export function NetworkFields({ line, change }: LineProps) {
  const [isChecking, setChecking] = useState(false)
  const [blockedImei, setBlockedImei] = useState<string>()
  function take(result: PtaCheckResult) {
    setBlockedImei(result === 'blocked' ? line.imei1 : undefined)
    if (result !== 'blocked') change({ pta_status: result })
  }
  return (
    <>
      <div className="space-y-2">
        <div className="flex items-end justify-between gap-2">
          <FieldLabel label="stock.ptaLabel" help="device.pta" />
          {isImei(line.imei1) && <PtaCheckButton onClick={() => setChecking(true)} />}
        </div>
        {blockedImei === line.imei1 && (
          <Notice tone="payable" icon={<ShieldAlert />} title="ptachk.isBlocked" />
        )}
        <SegmentedChoice
          options={ptaAnswers
            .slice(0, line.category === 'phone' ? 4 : 2)
            .map((value) => ({ value, text: `stock.pta.${value}` as const }))}
          value={line.pta_status}
          onChange={(pta_status) => change({ pta_status })}
        />
        <PtaCheckSheet
          imei={line.imei1}
          open={isChecking}
          onClose={() => setChecking(false)}
          onResult={take}
        />
      </div>
      <SimLockPicker line={line} change={change} />
      {(line.pta_status === 'non_pta' || line.pta_status === 'jv') && (
        <NumberField
          label="stock.simTime"
          help="device.simTime"
          hint="stock.simTimeOptional"
          decimals={0}
          maxLength={2}
          value={line.sim_time_months}
          onChange={(sim_time_months) => change({ sim_time_months })}
        />
      )}
    </>
  )
}

// biome-ignore format: one list
export const simLockCarriers = [
  'AT&T', 'T-Mobile', 'Verizon', 'Sprint', 'Cricket', 'Docomo', 'KDDI / au', 'SoftBank', 'EE', 'Vodafone',
]

export function SimLockPicker({ line, change }: LineProps) {
  const carrier = line.sim_lock_carrier
  const setCarrier = (sim_lock_carrier: string) => change({ sim_lock_carrier })
  return (
    <div className="space-y-2">
      <SegmentedChoice
        label="simlock.label"
        help="device.simLock"
        options={[
          { value: 'unlocked', text: 'simlock.unlocked' },
          { value: 'locked', text: 'simlock.locked' },
        ]}
        value={line.sim_lock}
        onChange={(tapped) => {
          const sim_lock = tapped === line.sim_lock ? '' : tapped
          change({ sim_lock, sim_lock_carrier: sim_lock === 'locked' ? carrier : '' })
        }}
      />
      {line.sim_lock === 'locked' && (
        <>
          <WordChips
            words={simLockCarriers}
            value={simLockCarriers.includes(carrier) ? carrier : ''}
            onChange={setCarrier}
          />
          <TextField label="simlock.carrier" dir="ltr" maxLength={40} value={carrier} onChange={setCarrier} />
        </>
      )}
    </div>
  )
}

const ownLocks = {
  'devx.lock.blocked': 'devx.lock.stillOn',
  'devx.lock.required': 'devx.lock.tickIt',
} as const

interface LockCheckProps extends LineProps {
  /** The shop already has the unit, so don't warn against buying it. */
  owned: boolean
}

export function LockCheckBlock({ line, change, owned }: LockCheckProps) {
  const obstacle = lockCheckError(line)
  return (
    <FormBlock
      title="devx.lock.title"
      help="device.lock"
      hint={owned ? undefined : lockCheckHint(line.category)}
      frame={obstacle ? 'border-payable' : 'border-emerald-deep'}
    >
      <LockCheckFields
        category={line.category}
        value={line.lock_checks}
        onChange={(lock_checks) => change({ lock_checks })}
      />
      <div data-part="devx.lock.button">
        <OnOffField
          text="devx.lock.confirm"
          value={line.lock_checked}
          onChange={(lock_checked) => change({ lock_checked })}
        />
      </div>
      {obstacle && <Text text={owned ? ownLocks[obstacle] : obstacle} tone="payable" bold />}
    </FormBlock>
  )
}
