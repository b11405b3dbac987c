import { z } from 'zod'
import { id, optionalText, text } from './fields.ts'

/** What phones, tablets, watches and laptops are called. Built-in rows (`is_global`) are shared by all shops and locked. */
export type CatalogueKind = 'brands' | 'models' | 'storages' | 'colours'

/** The units that are kept one by one, by IMEI or serial number. */
export const deviceCategories = ['phone', 'tablet', 'watch', 'laptop'] as const
export type DeviceCategory = (typeof deviceCategories)[number]

export interface CatalogueRow {
  id: string
  name: string
  is_global: boolean
}
export interface Brand extends CatalogueRow {
  name_ur: string | null
  model_count: number
}
export interface Model extends CatalogueRow {
  brand_id: string
}
export interface Colour extends CatalogueRow {
  name_ur: string | null
}

const category = z.enum(deviceCategories).nullish()
export const BrandFilter = z.object({ category })
export const ModelFilter = z.object({ brand_id: id.optional(), q: optionalText(200), category })

const name = text(80)
export const NamedRequest = z.object({ name })
/** Without a category the model is offered under each. */
export const ModelRequest = z.object({ name, brand_id: id, category })
export const StorageRequest = z.object({ name, gigabytes: z.number().int().min(1).max(1_000_000) })
export const StorageChanges = StorageRequest.partial({ gigabytes: true })
