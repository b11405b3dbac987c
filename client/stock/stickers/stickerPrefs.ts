import { useEffect, useState } from 'react'
import type { FilePath } from '../../../contract/paths.ts'
import type { StickerPrefs } from '../../../contract/settings/settings.ts'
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
export const isCodedPrice = (field: string) => field === 'code' || field === 'pcode'

const defaultPrefs: StickerPrefs = {
  size: '50x30',
  w: '40',
  h: '20',
  fields: ['shop', 'name', 'specs', 'ram', 'battery', 'cycles', 'price', 'barcode', 'imei', 'condition'],
  copies: 1,
  bar: 'imei',
  v: 2,
}

const storageKey = 'veltora.labelPrefs'

/** Returns the choices for stickers: those saved on this device, or else those that the owner has saved for the shop. */
export function readStickerPrefs(shopPrefs?: Partial<StickerPrefs> | null): StickerPrefs {
  const prefs = {
    ...defaultPrefs,
    ...upgradeStickerPrefs(shopPrefs),
    ...upgradeStickerPrefs(readFromLocalStorage(storageKey)),
  }
  const fields = Array.isArray(prefs.fields) ? prefs.fields : defaultPrefs.fields
  return {
    ...prefs,
    bar: prefs.bar === 'code' ? 'code' : 'imei',
    fields: fields.filter((field) => stickerFields.some((knownField) => knownField === field)),
  }
}

/** Converts saved choices from an old format, in which `specs` also printed the memory and the battery. */
function upgradeStickerPrefs(prefs?: Partial<StickerPrefs> | null): Partial<StickerPrefs> {
  if (!prefs || typeof prefs !== 'object') return {}
  const { fields, v } = prefs
  return v !== 2 && Array.isArray(fields) && fields.includes('specs')
    ? { ...prefs, fields: [...new Set([...fields, 'ram', 'battery', 'cycles'])], v: 2 }
    : { ...prefs, v: 2 }
}

/**
 * Returns the URL that prints stickers. `fv` says that `fields` is in the new format (see `upgradeStickerPrefs`). The server
 * ignores it, because it knows only this format.
 */
export function stickerPath(
  kind: StickerKind,
  ids: string[],
  { size, w, h, fields, copies, bar }: StickerPrefs,
): FilePath {
  const params = new URLSearchParams({
    copies: String(copies),
    fields: fields.join(),
    ...(size === 'custom' ? { w, h } : { size }),
    ...(kind === 'devices' && { fv: '2', bar }),
  })
  return `/api/v1/labels/${kind}?ids=${ids.join()}&${params}`
}

/** The limits for the size of a sticker, in millimetres. */
export const minStickerWidth = 20
export const minStickerHeight = 10
const maxStickerSide = 110

const isValidSize = (typedSize: string, min: number) =>
  Number(typedSize) >= min && Number(typedSize) <= maxStickerSide
export const isValidWidth = (typedSize: string) => isValidSize(typedSize, minStickerWidth)
export const isValidHeight = (typedSize: string) => isValidSize(typedSize, minStickerHeight)

export const canPrint = ({ fields, size, w, h }: StickerPrefs) =>
  fields.length > 0 && (size !== 'custom' || (isValidWidth(w) && isValidHeight(h)))

const prefsListeners = new Set<(prefs: StickerPrefs) => void>()

export function writeStickerPrefs(prefs: StickerPrefs) {
  writeToLocalStorage(storageKey, prefs)
  // Update the preview on the unit's page, which is visible behind the dialog.
  for (const listener of prefsListeners) listener(prefs)
}

/** Returns the choices for printing stickers. `setPrefs` changes them on this screen, but doesn't save them. */
export function useStickerPrefs() {
  const shop = useShopQuery('/api/v1/shops/current').data
  const shopPrefsJson = JSON.stringify(shop?.label_prefs ?? null)
  const [loadedPrefsJson, setLoadedPrefsJson] = useState(shopPrefsJson)
  const [prefs, setPrefs] = useState(() => readStickerPrefs(shop?.label_prefs))
  if (loadedPrefsJson !== shopPrefsJson) {
    setLoadedPrefsJson(shopPrefsJson)
    setPrefs(readStickerPrefs(shop?.label_prefs))
  }
  useEffect(() => {
    prefsListeners.add(setPrefs)
    return () => void prefsListeners.delete(setPrefs)
  }, [])
  return { shop, prefs, setPrefs }
}
