import { type Dispatch, type SetStateAction, useEffect, useEffectEvent } from 'react'
import type { ModelSpecs } from '../../../contract/stock/checks.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import type { DeviceFormLine } from './line.ts'

/** Copies details from the shop's earlier units of the chosen model. Returns whether anything was copied. */
export function useFillFromEarlierUnits(
  line: DeviceFormLine,
  setLine: Dispatch<SetStateAction<DeviceFormLine>>,
  isEnabled: boolean,
) {
  // Copy the details of a model only once, because the user may change them afterwards, and never into a saved unit.
  const isAlreadyFilled = useEffectEvent(
    () => Boolean(line.unit_id) || line.from_library?.model_id === line.model_id,
  )
  const { model_id } = line
  useEffect(() => {
    if (!isEnabled || !model_id || isAlreadyFilled()) return
    let isCurrent = true
    setLine(removeModelDetails)
    apiGet(`/api/v1/devices/model-specs/${model_id}`).then(
      (modelSpecs) => isCurrent && setLine((line) => fillModelDetails(line, modelSpecs)),
      // Ignore an error, because the user can also type the details of the model.
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [isEnabled, model_id, setLine])
  return Boolean(line.from_library)
}

/** Fills in the details of the shop's earlier units of this model. Values that the user has entered stay. */
function fillModelDetails(line: DeviceFormLine, modelSpecs: ModelSpecs): DeviceFormLine {
  const specEntries = Object.entries(modelSpecs.specs ?? {})
  if (!modelSpecs.model_number && !modelSpecs.ram_gb && !specEntries.length) return line
  const filledDetails = {
    model_id: line.model_id,
    model_number: line.model_number ? null : modelSpecs.model_number,
    ram_gb: line.ram_gb ? null : modelSpecs.ram_gb,
    specs: Object.fromEntries(specEntries.filter(([key]) => !(key in line.specs))),
  }
  return {
    ...line,
    model_number: filledDetails.model_number ?? line.model_number,
    ram_gb: String(filledDetails.ram_gb ?? line.ram_gb),
    specs: { ...filledDetails.specs, ...line.specs },
    from_library: filledDetails,
  }
}

/** Removes the details that were filled in for the previous model, except those that the user has changed. */
function removeModelDetails({ from_library: filledDetails, ...line }: DeviceFormLine): DeviceFormLine {
  if (!filledDetails) return line
  const userSpecs = Object.entries(line.specs).filter(
    ([key, value]) => String(value) !== String(filledDetails.specs?.[key]),
  )
  return {
    ...line,
    model_number: line.model_number === filledDetails.model_number ? '' : line.model_number,
    ram_gb: line.ram_gb === String(filledDetails.ram_gb) ? '' : line.ram_gb,
    specs: Object.fromEntries(userSpecs),
  }
}
