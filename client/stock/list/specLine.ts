/*
 * Builds one-line descriptions of a unit from facts that may be missing. joinFacts drops the empty
 * ones, so callers can pass conditions directly. deviceSpecLine covers all categories and inserts
 * the result of laptopSpecLine as a single fact for laptops.
 */
import type { Device } from '../../../contract/stock/devices.ts'
import { fillIn, type TextValue } from '../../foundation/text/translator.ts'
import { simTypeLabel } from '../units/labels.ts'

/** The type of `pick` from `useUiLanguage`. */
export type TextLookup = (text: TextValue) => string

/**
 * Drops every falsy fact, including 0 and ''. A 0 that should be shown must be turned into text
 * first, as deviceSpecLine does for battery cycles.
 */
export const joinFacts = (facts: unknown[], separator = ' · ') => facts.filter(Boolean).join(separator)

/** Describes what distinguishes a unit from others of its model: "128GB · Black · Battery 91%". */
export function deviceSpecLine(unit: Device, pick: TextLookup, withColour = true): string {
  const isWatch = unit.category === 'watch'
  // The check before the template keeps a missing size from becoming the text "undefinedmm" or
  // "nullmm".
  const size = isWatch ? unit.size_mm && `${unit.size_mm}mm` : unit.storage_name
  return joinFacts([
    unit.category === 'laptop' ? laptopSpecLine(unit) : size,
    (isWatch || unit.category === 'tablet') &&
      pick(unit.cellular ? 'devx.simShort' : isWatch ? 'devx.gpsShort' : 'devx.wifiShort'),
    withColour && unit.colour_name,
    unit.region_code,
    unit.sim_type && simTypeLabel(unit.sim_type),
    unit.battery_health && fillIn(pick('devx.bh'), { n: unit.battery_health }),
    unit.battery_cycles != null && fillIn(pick('devx.cyclesShort'), { n: unit.battery_cycles }),
    unit.location && `${pick('stock.shelf')}: ${unit.location}`,
  ])
}

export function laptopSpecLine(unit: Pick<Device, 'specs' | 'ram_gb' | 'storage_name'>): string {
  const { cpu, cpu_gen, storage_type, storage2, display_in, gpu, gpu_gb } = unit.specs ?? {}
  // Nested joins keep separators correct when parts are missing: without a first drive, "1TB"
  // stands alone, with no " + ".
  return joinFacts([
    joinFacts([cpu, cpu_gen], ' '),
    unit.ram_gb && `${unit.ram_gb}GB`,
    joinFacts([joinFacts([unit.storage_name, storage_type], ' '), storage2], ' + '),
    display_in && `${display_in}"`,
    gpu && joinFacts([gpu, gpu_gb && `${gpu_gb}GB`], ' '),
  ])
}
