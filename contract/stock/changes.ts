import { z } from 'zod'
import { correctionReason, optionalFields, optionalText, reason, rupees, text } from '../fields.ts'
import { Device, DeviceDetails } from './devices.ts'

/** The fields that "Edit details" can change. All others have their own routes, which add an event to the unit's history. */
const editableFields = DeviceDetails.pick({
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
export type EditableDetail = keyof typeof editableFields
export const editableDetails = Object.keys(editableFields) as EditableDetail[]

/** Missing fields keep their values. */
export const DeviceChanges = z.object({
  ...optionalFields(editableFields),
  /** 0 removes the asking price. */
  asking_price: rupees.optional(),
  asking_reason: optionalText(200),
  approval_pin: optionalText(20),
  /** `null`: removes the lock of a phone that was bought locked. */
  lock_type: z.null().optional(),
})
export type DeviceChanges = z.input<typeof DeviceChanges>

/** Adds an event to the history of a unit. Events of documents, such as a sale, are added when the document is saved. */
const DeviceEventRequest = z.object({
  type: z.string().max(40),
  note: optionalText(2000),
  data: z.object({ faults: z.array(text(40)).max(60).optional() }).nullish(),
})

const ImeiCorrection = z.object({
  imei1: optionalText(64),
  imei2: optionalText(64),
  clear_imei2: z.boolean().default(false),
  reason: correctionReason,
})

export const deviceChangesApi = {
  'PATCH /devices/:id': { body: DeviceChanges, answer: Device },
  'POST /devices/:id/events': { body: DeviceEventRequest, answer: Device },
  'POST /devices/:id/correct-imei': { body: ImeiCorrection, answer: Device },
  'POST /devices/:id/cancel-opening': { body: z.object({ reason }) },
  /** For a unit that was written off as lost and has been found again. */
  'POST /devices/:id/turned-up': { answer: Device },
  'POST /devices/:id/use-for-parts': {
    body: z.object({
      /** The names of the parts, in the language of the screen. */
      parts: z.array(text(60)).max(20),
      note: optionalText(300),
      /** The unit is lost, so it is written off instead of being taken apart. `note` says why. */
      missing: z.boolean().default(false),
    }),
    answer: Device,
  },
} as const
