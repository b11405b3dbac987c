import { z } from 'zod'
import { strictObject } from './answers.ts'
import { id, optionalText, text } from './fields.ts'
import { deviceCategories } from './stock/values.ts'

/**
 * The lists from which the name of a phone, tablet, watch or laptop is chosen. All shops share the built-in rows (`is_global`),
 * which nobody can edit.
 */
export type CatalogueKind = 'brands' | 'models' | 'storages' | 'colours'

export const CatalogueRow = strictObject({
  id: z.string(),
  name: z.string(),
  is_global: z.boolean(),
})
export type CatalogueRow = z.output<typeof CatalogueRow>
export const CatalogueBrand = CatalogueRow.extend({
  name_ur: z.string().nullable(),
  model_count: z.number(),
})
export type CatalogueBrand = z.output<typeof CatalogueBrand>
export const CatalogueModel = CatalogueRow.extend({
  brand_id: z.string(),
})
export type CatalogueModel = z.output<typeof CatalogueModel>
export const CatalogueColour = CatalogueRow.extend({
  name_ur: z.string().nullable(),
})
export type CatalogueColour = z.output<typeof CatalogueColour>

const category = z.enum(deviceCategories).nullish()
const BrandFilter = z.object({ category })
const ModelFilter = z.object({ brand_id: id.optional(), q: optionalText(200), category })

const name = text(80)
export const NamedRequest = z.object({ name })
/** A new model. Without a category, it is offered for units of every category. */
export const ModelRequest = z.object({ name, brand_id: id, category })
export const StorageRequest = z.object({ name, gigabytes: z.number().int().min(1).max(1_000_000) })
const StorageChanges = StorageRequest.partial({ gigabytes: true })

/** Only models have a `brand_id`. */
const SavedRow = CatalogueRow.extend({ brand_id: z.string().optional() })

export const catalogueApi = {
  'GET /catalogue/brands': { query: BrandFilter, answer: z.array(CatalogueBrand) },
  'GET /catalogue/models': { query: ModelFilter, answer: z.array(CatalogueModel) },
  'GET /catalogue/storages': { answer: z.array(CatalogueRow) },
  'GET /catalogue/colours': { answer: z.array(CatalogueColour) },
  'POST /catalogue/brands': { body: NamedRequest, answer: SavedRow },
  'POST /catalogue/models': { body: ModelRequest, answer: SavedRow },
  'POST /catalogue/storages': { body: StorageRequest, answer: SavedRow },
  'POST /catalogue/colours': { body: NamedRequest, answer: SavedRow },
  'PATCH /catalogue/brands/:id': { body: NamedRequest, answer: SavedRow },
  'PATCH /catalogue/models/:id': { body: NamedRequest, answer: SavedRow },
  'PATCH /catalogue/storages/:id': { body: StorageChanges, answer: SavedRow },
  'PATCH /catalogue/colours/:id': { body: NamedRequest, answer: SavedRow },
  'DELETE /catalogue/brands/:id': {},
  'DELETE /catalogue/models/:id': {},
  'DELETE /catalogue/storages/:id': {},
  'DELETE /catalogue/colours/:id': {},
} as const
