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
import { LockCheckFields } from '../units/LockCheckFields.tsx'
import { PtaCheckButton, PtaCheckSheet } from '../units/PtaCheck.tsx'
import type { LineProps } from './line.ts'
import {
  areBatteryCyclesInvalid,
  findLockCheckError,
  hasBatteryCyclesField,
  isBatteryHealthInvalid,
} from './rules.ts'
import { WordChips } from './Variants.tsx'

export function ConditionFields({ line, changeLine }: LineProps) {
  const conditions = deviceConditions.filter(
    (condition) => condition !== 'patched' || line.category === 'phone',
  )
  return (
    <>
      <SegmentedChoice
        label="stock.conditionShort"
        help="device.condition"
        options={conditions.map((value) => ({ value, text: `stock.condition.${value}` as const }))}
        value={line.condition}
        onChange={(condition) => changeLine({ condition })}
      />
      {line.condition === 'patched' && (
        <TextField
          label="stock.patchDetails"
          help="device.patch"
          required
          maxLength={1000}
          value={line.patch_details}
          onChange={(patch_details) => changeLine({ patch_details })}
        />
      )}
      {line.condition !== 'box_pack' && (
        <NumberField
          label="devx.battery"
          help="device.battery"
          hint="devx.batteryHint"
          decimals={0}
          error={isBatteryHealthInvalid(line) ? 'devx.batteryBad' : undefined}
          value={line.battery_health}
          onChange={(battery_health) => changeLine({ battery_health })}
        />
      )}
      {hasBatteryCyclesField(line) && (
        <NumberField
          label="devx.cycles"
          help="device.cycles"
          hint="devx.cyclesHint"
          decimals={0}
          error={areBatteryCyclesInvalid(line) ? 'devx.cyclesBad' : undefined}
          value={line.battery_cycles}
          onChange={(battery_cycles) => changeLine({ battery_cycles })}
        />
      )}
    </>
  )
}

/** The fields for the PTA status, the SIM lock, and how long a SIM works. Only for units with an IMEI. */
export function NetworkFields({ line, changeLine }: LineProps) {
  const [isPtaCheckOpen, setPtaCheckOpen] = useState(false)
  const [blockedImei, setBlockedImei] = useState<string>()
  function applyPtaResult(result: PtaCheckResult) {
    setBlockedImei(result === 'blocked' ? line.imei1 : undefined)
    if (result !== 'blocked') changeLine({ pta_status: result })
  }
  return (
    <>
      <div className="space-y-2">
        <div className="flex items-end justify-between gap-2">
          <FieldLabel label="stock.ptaLabel" help="device.pta" />
          {isImei(line.imei1) && <PtaCheckButton onClick={() => setPtaCheckOpen(true)} />}
        </div>
        {blockedImei === line.imei1 && (
          <Notice tone="payable" icon={<ShieldAlert />} title="ptachk.blockedWarn" />
        )}
        <SegmentedChoice
          options={ptaAnswers
            // Only phones are sold as JV or CPID.
            .filter((status) => line.category === 'phone' || (status !== 'jv' && status !== 'cpid'))
            .map((value) => ({ value, text: `stock.pta.${value}` as const }))}
          value={line.pta_status}
          onChange={(pta_status) => changeLine({ pta_status })}
        />
        <PtaCheckSheet
          imei={line.imei1}
          open={isPtaCheckOpen}
          onClose={() => setPtaCheckOpen(false)}
          onResult={applyPtaResult}
        />
      </div>
      <SimLockPicker line={line} changeLine={changeLine} />
      {(line.pta_status === 'non_pta' || line.pta_status === 'jv') && (
        <NumberField
          label="stock.simTime"
          help="device.simTime"
          hint="stock.simTimeOptional"
          decimals={0}
          maxLength={2}
          value={line.sim_time_months}
          onChange={(sim_time_months) => changeLine({ sim_time_months })}
        />
      )}
    </>
  )
}

// biome-ignore format: one list
const simLockCarriers = [
  'AT&T', 'T-Mobile', 'Verizon', 'Sprint', 'Cricket', 'Docomo', 'KDDI / au', 'SoftBank', 'EE', 'Vodafone',
]

function SimLockPicker({ line, changeLine }: LineProps) {
  const carrier = line.sim_lock_carrier
  const setCarrier = (sim_lock_carrier: string) => changeLine({ sim_lock_carrier })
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
        onChange={(tappedLock) => {
          const sim_lock = tappedLock === line.sim_lock ? '' : tappedLock
          changeLine({ sim_lock, sim_lock_carrier: sim_lock === 'locked' ? carrier : '' })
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

export function LockCheckBlock({ line, changeLine }: LineProps) {
  const lockError = findLockCheckError(line)
  return (
    <FormBlock
      title="devx.lock.title"
      help="device.lock"
      hint="devx.lock.hint"
      borderClass={lockError ? 'border-payable' : 'border-emerald-deep'}
    >
      <LockCheckFields
        category={line.category}
        value={line.lock_checks}
        onChange={(lock_checks) => changeLine({ lock_checks })}
      />
      <div data-part="devx.lock.button">
        <OnOffField
          text="devx.lock.confirm"
          value={line.lock_checked}
          onChange={(lock_checked) => changeLine({ lock_checked })}
        />
      </div>
      {lockError && <Text text={lockError} tone="payable" bold />}
    </FormBlock>
  )
}
