import { useEffect } from 'react'
import { useShopQuery } from '../connection/queries.ts'
import { type Language, translator } from './translator.ts'

const keys = ['stock.pta.cpid', 'wa.pta.cpid']
const languages: Language[] = ['en', 'ur', 'roman']
const builtIn = new Map<string, string>()

/** Puts the shop's own word for the CP-ID status on every screen; none brings back the built-in one. */
export function applyCpidLabel(label?: string | null) {
  let changed = false
  for (const language of languages) {
    for (const key of keys) {
      const current = translator.lookup(key, language)
      const place = `${language} ${key}`
      if (!builtIn.has(place)) builtIn.set(place, current)
      const wanted = label?.trim() || builtIn.get(place)!
      if (wanted === current) continue
      translator.add(language, key, wanted)
      changed = true
    }
  }
  if (changed) translator.announce()
}

/** Follows the word that the active shop has chosen in its settings. */
export function useWatchCpidLabel(enabled: boolean) {
  const { data } = useShopQuery(enabled ? '/api/v1/shops/current' : null)
  const answered = Boolean(data)
  const label = data?.device_prefs?.cpid_label
  useEffect(() => {
    if (enabled && answered) applyCpidLabel(label)
  }, [enabled, answered, label])
}
