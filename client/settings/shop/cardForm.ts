import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { SettingsChanges } from '../../../contract/settings/changes.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import { shopKey, waitForRefresh } from '../../foundation/connection/queries.ts'
import { refreshMe } from '../../foundation/connection/refreshMe.ts'
import { sendRequest } from '../../foundation/connection/requests.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { changedFields } from '../../foundation/mergeChanges.ts'

/** What the page hands each of its cards. */
export interface ShopProps {
  shop: ShopSettings
}

/**
 * A card's fields and its save. It holds only what was touched: every other field follows the newest answer, and no
 * answer undoes what was typed. `save` gets those changes.
 */
export function useCardForm<Fields extends object>(
  stored: Fields,
  save: (changes: Partial<Fields>) => Promise<unknown>,
) {
  const [changes, setChanges] = useState<Partial<Fields>>({})
  const write = useMutation({
    mutationFn: save,
    // What was typed while the save was under way is still to be saved.
    onSuccess: (_, sent) => setChanges((now) => changedFields(now, sent)),
  })
  const fields: Fields = { ...stored, ...changes }

  function change(more: Partial<Fields>) {
    if (write.isSuccess) write.reset()
    // Put back as it was, a field follows the answers again; but not while a save is about to change the answer.
    setChanges((now) =>
      write.isPending ? { ...now, ...more } : changedFields<Partial<Fields>>({ ...now, ...more }, stored),
    )
  }

  const isChanged = Object.keys(changedFields<Partial<Fields>>(changes, stored)).length > 0
  return {
    fields,
    change,
    /** `value` and `onChange` of one field. */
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

/** A card over its slice of the shop's record: `fieldsOf` reads the slice, `bodyOf` writes it. */
export function useShopCard<Fields extends object>(
  shop: ShopSettings,
  fieldsOf: (shop: ShopSettings) => Fields,
  bodyOf: (fields: Fields) => SettingsChanges,
  followUp?: (saved: ShopSettings) => void,
) {
  const shopId = useSession(shopKey)
  const cache = useQueryClient()
  return useCardForm(fieldsOf(shop), async function saveShopCard(changes) {
    // The page may have been open for a day: what was not touched goes back as it is now, not as it was then.
    const fresh = await sendRequest<ShopSettings>('GET', '/api/v1/shops/current', undefined, { shopId })
    const body = bodyOf({ ...fieldsOf(fresh), ...changes })
    await sendRequest('PATCH', '/api/v1/shops/current', body, { shopId })
    // It stands also when the connection breaks before the record is read again.
    const saved = { ...fresh, ...body } as ShopSettings
    cache.setQueryData([shopId, '/api/v1/shops/current'], saved)
    await waitForShopRefresh()
    followUp?.(saved)
  })
}

/** Any answer may follow from a setting, and the session has its own copy of the shop's name, city and currency. */
export const waitForShopRefresh = () => Promise.all([waitForRefresh(), refreshMe()])

/** The record's texts as fields hold them. */
export const toFieldTexts = <Name extends string>(
  record: Record<NoInfer<Name>, string | null>,
  names: readonly Name[],
) => Object.fromEntries(names.map((name) => [name, record[name] ?? ''])) as Record<Name, string>

/** The fields' texts as the record holds them. */
export const toRecordTexts = <Name extends string>(
  fields: Record<NoInfer<Name>, string>,
  names: readonly Name[],
) =>
  Object.fromEntries(names.map((name) => [name, fields[name].trim() || null])) as Record<Name, string | null>
