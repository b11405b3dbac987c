import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import type { SettingsChanges } from '../../../contract/settings/changes.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import { waitForRefresh } from '../../foundation/connection/queries.ts'
import { refreshMe } from '../../foundation/connection/refreshMe.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { changedFields } from '../../foundation/mergeChanges.ts'

export interface ShopProps {
  shop: ShopSettings
}

/**
 * The state of a card's form. Only the changed fields are stored and passed to `save`. All others show the latest settings from
 * the server.
 */
export function useCardForm<Fields extends object>(
  storedFields: Fields,
  save: (changes: Partial<Fields>) => Promise<unknown>,
) {
  const [changes, setChanges] = useState<Partial<Fields>>({})
  const write = useMutation({
    mutationFn: save,
    onSuccess(_, savedChanges) {
      // Keep what the user has typed while the card was being saved.
      setChanges((current) => changedFields(current, savedChanges))
    },
  })
  const fields: Fields = { ...storedFields, ...changes }

  function change(newChanges: Partial<Fields>) {
    if (write.isSuccess) write.reset()
    // If the user types the saved value again, forget the change. During a save, keep the change, because the
    // saved value is about to be replaced.
    setChanges((current) =>
      write.isPending
        ? { ...current, ...newChanges }
        : changedFields<Partial<Fields>>({ ...current, ...newChanges }, storedFields),
    )
  }

  const isChanged = Object.keys(changedFields<Partial<Fields>>(changes, storedFields)).length > 0
  return {
    fields,
    change,
    field: <Name extends keyof Fields>(name: Name) => ({
      value: fields[name],
      onChange: (value: Fields[Name]) => change({ [name]: value } as unknown as Partial<Fields>),
    }),
    isChanged,
    isSaved: write.isSuccess && !isChanged,
    write,
    save: () => write.mutate(changes),
  }
}

export type CardForm<Fields extends object> = ReturnType<typeof useCardForm<Fields>>

/**
 * The form of a card that edits a part of the shop's settings. `toFields` reads the fields from the settings, and `toRequest`
 * converts them into a request.
 */
export function useShopSettingsForm<Fields extends object>(
  shop: ShopSettings,
  toFields: (shop: ShopSettings) => Fields,
  toRequest: (fields: Fields) => SettingsChanges,
  afterSave?: (saved: SettingsChanges) => void,
) {
  return useCardForm(toFields(shop), async function saveShopCard(changes) {
    // Load the settings again, because another device may have changed them since this page was opened.
    const { activeShopId: shopId } = useSession.getState()
    const latestShop = await apiRequest('GET', '/api/v1/shops/current', undefined, { shopId })
    const body = toRequest({ ...toFields(latestShop), ...changes })
    await apiRequest('PATCH', '/api/v1/shops/current', body, { shopId })
    await waitForShopRefresh()
    afterSave?.(body)
  })
}

/** Reloads everything after a setting was saved, because any data can depend on the settings. */
export const waitForShopRefresh = () => Promise.all([waitForRefresh(), refreshMe()])

/** Converts texts of a record into the values of form fields. `null` becomes an empty text. */
export const toFieldTexts = <Name extends string>(
  record: Record<NoInfer<Name>, string | null>,
  names: readonly Name[],
) => Object.fromEntries(names.map((name) => [name, record[name] ?? ''])) as Record<Name, string>

/** Converts the values of form fields into texts of a record. An empty text becomes `null`. */
export const toRecordTexts = <Name extends string>(
  fields: Record<NoInfer<Name>, string>,
  names: readonly Name[],
) =>
  Object.fromEntries(names.map((name) => [name, fields[name].trim() || null])) as Record<Name, string | null>
