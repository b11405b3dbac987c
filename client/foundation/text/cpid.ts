import { useEffect } from 'react'
import { useShopQuery } from '../connection/queries.ts'
import { shopWords } from './dictionary.ts'
import { translator } from './translator.ts'

const keys = ['stock.pta.cpid', 'wa.pta.cpid'] as const

/** Shows the shop's own label for the PTA status `cpid` on all screens. Without a label, the built-in one returns. */
export function applyCpidLabel(label?: string | null) {
  const word = label?.trim() || undefined
  if (word === shopWords.get(keys[0])?.en) return
  for (const key of keys) {
    if (word) shopWords.set(key, { en: word, roman: word, ur: word })
    else shopWords.delete(key)
  }
  translator.announce()
}

/** Shows the active shop's own label for the PTA status `cpid` on all screens, and updates it when the setting changes. */
export function useSyncCpidLabel(enabled: boolean) {
  const { data } = useShopQuery(enabled ? '/api/v1/shops/current' : null)
  const answered = Boolean(data)
  const label = data?.device_prefs?.cpid_label
  useEffect(() => {
    if (enabled && answered) applyCpidLabel(label)
  }, [enabled, answered, label])
}
