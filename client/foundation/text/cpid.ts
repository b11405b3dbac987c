import { useEffect } from 'react'
import { useShopQuery } from '../connection/queries.ts'
import { shopWords } from './dictionary.ts'
import { translator } from './translator.ts'

const labelKeys = ['stock.pta.cpid', 'wa.pta.cpid'] as const

/** Shows the shop's own label for the PTA status `cpid` on all screens. Without a label, the built-in one returns. */
export function applyCpidLabel(label?: string | null) {
  const ownLabel = label?.trim() || undefined
  if (ownLabel === shopWords.get(labelKeys[0])?.en) return
  for (const key of labelKeys) {
    if (ownLabel) shopWords.set(key, { en: ownLabel, roman: ownLabel, ur: ownLabel })
    else shopWords.delete(key)
  }
  translator.redrawTexts()
}

/** Shows the active shop's own label for the PTA status `cpid` on all screens, and updates it when the setting changes. */
export function useSyncCpidLabel(enabled: boolean) {
  const { data } = useShopQuery(enabled ? '/api/v1/shops/current' : null)
  const isLoaded = Boolean(data)
  const label = data?.device_prefs?.cpid_label
  useEffect(() => {
    if (enabled && isLoaded) applyCpidLabel(label)
  }, [enabled, isLoaded, label])
}
