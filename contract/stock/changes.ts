import { z } from 'zod'
import { fixReason, optionalFields, optionalText, reason, rupees, text } from '../fields.ts'
import { Device, DeviceDetails } from './devices.ts'

/** What "Edit details" may change. The rest has a way of its own, which leaves a line in the unit's history. */
const editable = DeviceDetails.pick({
  brand_id: true,
  model_id: true,
  storage_id: true,
  colour_id: true,
  imei2: true,
  serial: true,
  condition: true,
  patch_details: true,
  grade: true,
  battery_health: true,
  battery_cycles: true,
  ram_gb: true,
  size_mm: true,
  pta_status: true,
  region_code: true,
  sim_type: true,
  sim_lock: true,
  sim_lock_carrier: true,
  sim_time_months: true,
  warranty_months: true,
  warranty_by: true,
  location: true,
  specs: true,
}).shape
export type EditableDetail = keyof typeof editable
export const editableDetails = Object.keys(editable) as EditableDetail[]

/** Only what is sent changes. */
export const DeviceChanges = z.object({
  ...optionalFields(editable),
  /** 0 takes it away. */
  asking_price: rupees.optional(),
  asking_reason: optionalText(200),
  approval_pin: optionalText(20),
  /** The lock of a phone that was bought locked has been removed. */
  lock_type: z.null().optional(),
})
export type DeviceChanges = z.input<typeof DeviceChanges>

/** The events that a screen may post by itself. Every other one comes with its document. */
const DeviceEventRequest = z.object({
  type: z.string().max(40),
  note: optionalText(2000),
  data: z.object({ faults: z.array(text(40)).max(60).optional() }).nullish(),
})

const ImeiCorrection = z.object({
  imei1: optionalText(64),
  imei2: optionalText(64),
  clear_imei2: z.boolean().default(false),
  reason: fixReason,
})

export const deviceChangesApi = {
  'PATCH /devices/:id': { body: DeviceChanges, answer: Device },
  'POST /devices/:id/events': { body: DeviceEventRequest, answer: Device },
  'POST /devices/:id/correct-imei': { body: ImeiCorrection, answer: Device },
  'POST /devices/:id/cancel-opening': { body: z.object({ reason }) },
  /** A unit that was written off as missing has turned up. */
  'POST /devices/:id/turned-up': { answer: Device },
  'POST /devices/:id/use-for-parts': {
    body: z.object({
      /** By their names, in the language of the screen. */
      parts: z.array(text(60)).max(20),
      note: optionalText(300),
      /** It is not there to be taken apart, locked or not: it is written off, and the note says why. */
      missing: z.boolean().default(false),
    }),
    answer: Device,
  },
} as const
