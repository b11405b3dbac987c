import { type Dispatch, type SetStateAction, useEffect, useEffectEvent } from 'react'
import type { ModelSpecs } from '../../../contract/stock/checks.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import type { DeviceFormLine } from './line.ts'

/** Copies details from the shop's earlier units of the chosen model. Returns whether anything was copied. */
export function useModelLibrary(
  line: DeviceFormLine,
  setLine: Dispatch<SetStateAction<DeviceFormLine>>,
  on: boolean,
) {
  // Copy the details of a model only once, because the user may change them afterwards, and never into a saved unit.
  const isSettled = useEffectEvent(
    () => Boolean(line.unit_id) || line.from_library?.model_id === line.model_id,
  )
  const { model_id } = line
  useEffect(() => {
    if (!on || !model_id || isSettled()) return
    let isCurrent = true
    setLine(withoutLibrary)
    apiGet(`/api/v1/devices/model-specs/${model_id}`).then(
      (known) => isCurrent && setLine((line) => withLibrary(line, known)),
      // Ignore an error, because the user can also type the details of the model.
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [on, model_id, setLine])
  return Boolean(line.from_library)
}

/** Fills in the known details. Values that the user has entered stay. */
function withLibrary(line: DeviceFormLine, known: ModelSpecs): DeviceFormLine {
  const offered = Object.entries(known.specs ?? {})
  if (!known.model_number && !known.ram_gb && !offered.length) return line
  const filled = {
    model_id: line.model_id,
    model_number: line.model_number ? null : known.model_number,
    ram_gb: line.ram_gb ? null : known.ram_gb,
    specs: Object.fromEntries(offered.filter(([key]) => !(key in line.specs))),
  }
  return {
    ...line,
    model_number: filled.model_number ?? line.model_number,
    ram_gb: String(filled.ram_gb ?? line.ram_gb),
    specs: { ...filled.specs, ...line.specs },
    from_library: filled,
  }
}

/** Removes the details that were filled in for the previous model, except those that the user has changed. */
function withoutLibrary({ from_library: filled, ...line }: DeviceFormLine): DeviceFormLine {
  if (!filled) return line
  const own = Object.entries(line.specs).filter(
    ([key, value]) => String(value) !== String(filled.specs?.[key]),
  )
  return {
    ...line,
    model_number: line.model_number === filled.model_number ? '' : line.model_number,
    ram_gb: line.ram_gb === String(filled.ram_gb) ? '' : line.ram_gb,
    specs: Object.fromEntries(own),
  }
}
