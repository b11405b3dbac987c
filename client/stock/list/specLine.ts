import type { Device } from '../../../contract/stock/devices.ts'
import { fillIn, type TextValue } from '../../foundation/text/translator.ts'
import { simTypeLabel } from '../units/labels.ts'

/** The type of `pick` from `useUiLanguage`. */
export type TextLookup = (text: TextValue) => string

export const joinFacts = (facts: unknown[], between = ' · ') => facts.filter(Boolean).join(between)

/** Describes what distinguishes a unit from others of its model: "128GB · Black · Battery 91%". */
export function deviceSpecLine(d: Device, pick: TextLookup, withColour = true): string {
  const isWatch = d.category === 'watch'
  const size = isWatch ? d.size_mm && `${d.size_mm}mm` : d.storage_name
  return joinFacts([
    d.category === 'laptop' ? laptopSpecLine(d) : size,
    (isWatch || d.category === 'tablet') &&
      pick(d.cellular ? 'devx.simShort' : isWatch ? 'devx.gpsShort' : 'devx.wifiShort'),
    withColour && d.colour_name,
    d.region_code,
    d.sim_type && simTypeLabel(d.sim_type),
    d.battery_health && fillIn(pick('devx.bh'), { n: d.battery_health }),
    d.battery_cycles != null && fillIn(pick('devx.cyclesShort'), { n: d.battery_cycles }),
    d.location && `${pick('stock.shelf')}: ${d.location}`,
  ])
}

export function laptopSpecLine(d: Pick<Device, 'specs' | 'ram_gb' | 'storage_name'>): string {
  const { cpu, cpu_gen, storage_type, storage2, display_in, gpu, gpu_gb } = d.specs ?? {}
  return joinFacts([
    joinFacts([cpu, cpu_gen], ' '),
    d.ram_gb && `${d.ram_gb}GB`,
    joinFacts([joinFacts([d.storage_name, storage_type], ' '), storage2], ' + '),
    display_in && `${display_in}"`,
    gpu && joinFacts([gpu, gpu_gb && `${gpu_gb}GB`], ' '),
  ])
}
