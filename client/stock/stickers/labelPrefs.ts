import { useEffect, useState } from 'react'
import type { FilePath } from '../../../contract/paths.ts'
import type { LabelPrefs } from '../../../contract/settings/settings.ts'
import { readFromLocalStorage, writeToLocalStorage } from '../../foundation/connection/localStorage.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'

export type StickerKind = 'devices' | 'items'

export const stickerFields = [
  'shop',
  'name',
  'specs',
  'ram',
  'battery',
  'cycles',
  'price',
  'barcode',
  'imei',
  'serial',
  'last4',
  'condition',
  'pta',
  'date',
  'code',
  'pcode',
] as const
export const deviceOnlyStickerFields = [
  'specs',
  'ram',
  'battery',
  'cycles',
  'serial',
  'last4',
  'condition',
  'pta',
]
/** Whether the field is the cost or asking price in the shop's secret code. Only owners and managers may print these. */
export const isCoded = (field: string) => field === 'code' || field === 'pcode'

const defaults: LabelPrefs = {
  size: '50x30',
  w: '40',
  h: '20',
  fields: ['shop', 'name', 'specs', 'ram', 'battery', 'cycles', 'price', 'barcode', 'imei', 'condition'],
  copies: 1,
  bar: 'imei',
  v: 2,
}

const place = 'veltora.labelPrefs'

/** Returns the choices for stickers: those saved on this device, or else those that the owner has saved for the shop. */
export function readLabelPrefs(ofShop?: Partial<LabelPrefs> | null): LabelPrefs {
  const prefs = {
    ...defaults,
    ...upgradeLabelPrefs(ofShop),
    ...upgradeLabelPrefs(readFromLocalStorage(place)),
  }
  const fields = Array.isArray(prefs.fields) ? prefs.fields : defaults.fields
  return {
    ...prefs,
    bar: prefs.bar === 'code' ? 'code' : 'imei',
    fields: fields.filter((field) => stickerFields.some((known) => known === field)),
  }
}

/** Converts saved choices from an old format, in which `specs` also printed the memory and the battery. */
function upgradeLabelPrefs(prefs?: Partial<LabelPrefs> | null): Partial<LabelPrefs> {
  if (!prefs || typeof prefs !== 'object') return {}
  const { fields, v } = prefs
  return v !== 2 && Array.isArray(fields) && fields.includes('specs')
    ? { ...prefs, fields: [...new Set([...fields, 'ram', 'battery', 'cycles'])], v: 2 }
    : { ...prefs, v: 2 }
}

export function labelPath(
  kind: StickerKind,
  ids: string[],
  { size, w, h, fields, copies, bar }: LabelPrefs,
): FilePath {
  const look = new URLSearchParams({
    copies: String(copies),
    fields: fields.join(),
    ...(size === 'custom' ? { w, h } : { size }),
    ...(kind === 'devices' && { fv: '2', bar }),
  })
  return `/api/v1/labels/${kind}?ids=${ids.join()}&${look}`
}

const isBetween = (typed: string, least: number) => Number(typed) >= least && Number(typed) <= 110
export const isValidWidth = (typed: string) => isBetween(typed, 20)
export const isValidHeight = (typed: string) => isBetween(typed, 10)

export const canPrint = ({ fields, size, w, h }: LabelPrefs) =>
  fields.length > 0 && (size !== 'custom' || (isValidWidth(w) && isValidHeight(h)))

const followers = new Set<(prefs: LabelPrefs) => void>()

export function writeLabelPrefs(prefs: LabelPrefs) {
  writeToLocalStorage(place, prefs)
  // Update the preview on the unit's page, which is visible behind the dialog.
  for (const follow of followers) follow(prefs)
}

/** Returns the choices for printing stickers. `setPrefs` changes them on this screen, but doesn't save them. */
export function useLabelPrefs() {
  const shop = useShopQuery('/api/v1/shops/current').data
  const ofShop = JSON.stringify(shop?.label_prefs ?? null)
  const [readFor, setReadFor] = useState(ofShop)
  const [prefs, setPrefs] = useState(() => readLabelPrefs(shop?.label_prefs))
  if (readFor !== ofShop) {
    setReadFor(ofShop)
    setPrefs(readLabelPrefs(shop?.label_prefs))
  }
  useEffect(() => {
    followers.add(setPrefs)
    return () => void followers.delete(setPrefs)
  }, [])
  return { shop, prefs, setPrefs }
}
