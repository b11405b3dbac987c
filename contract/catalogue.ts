/** What phones, tablets, watches and laptops are called. Built-in rows (`is_global`) are shared by all shops and locked. */
export type CatalogueKind = 'brands' | 'models' | 'storages' | 'colours'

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
