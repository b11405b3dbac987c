import { findTaxpayerNumber, type ShopSettings } from '../../contract/settings/settings.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { formatTimestamp } from '../core/documents/format.ts'
import type { FileStore } from '../core/files.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, owner, shopStaff } from '../core/http/requests.ts'
import { trustClock } from '../core/machine.ts'
import { readShopSettings } from '../core/shop-settings.ts'

export const shopSettings = (files: FileStore) =>
  defineRoutes((on) => {
    on.get('/shops/current', { who: shopStaff }, (tx, asker) => readShopSettings(tx, asker.shop))

    on.patch('/shops/current', { who: owner }, async (tx, asker, changes) => {
      const { name, name_ur, city, fingerprint_staff, ...settings } = changes
      const previousSettings = await readShopSettings(tx, asker.shop)
      if (
        findTaxpayerNumber(previousSettings) &&
        !findTaxpayerNumber({ ...previousSettings, ...settings }) &&
        (await sendsBillsToFbr(tx, asker.shop))
      )
        throw new Refusal('ntn_in_use')
      await saveSettings(tx, asker, settings)
      await tx.run(sql`
        update shop set name = coalesce(${name ?? null}, name),
          -- Null leaves the Urdu name unchanged, unless the shop is renamed: it would keep its old name on Urdu papers.
          name_ur = coalesce(${name_ur ?? null}, case when coalesce(${name ?? null}, name) = name then name_ur end),
          city = case when ${city !== undefined} then ${city ?? null} else city end
        where id = ${asker.shop}`)
      await tx.run(sql`
        update business set fingerprint_staff = coalesce(${fingerprint_staff ?? null}, fingerprint_staff)
        where id = ${asker.business}`)
    })

    on.post(
      '/shops/current/clock',
      { who: owner, idempotent: true, skipsClockAndDiskCheck: true },
      async (tx, asker) => {
        await trustClock(tx, asker)
        await logActivity(tx, asker, { action: 'override', entity: 'shop', ref: formatTimestamp(asker.at) })
      },
    )

    on.post(
      '/shops/current/logo',
      { who: owner, uploadMegabytes: 5, ownTransactions: true },
      async (database, asker, { file }) => {
        const path = await files.savePicture(asker.shop, file.bytes)
        await deleteLogoFile(
          files,
          asker,
          await database.transaction((tx) => replaceLogoPath(tx, asker, path)),
        )
      },
    )

    on.delete('/shops/current/logo', { who: owner, ownTransactions: true }, async (database, asker) => {
      await deleteLogoFile(files, asker, await database.transaction((tx) => replaceLogoPath(tx, asker, null)))
    })
  })

const sendsBillsToFbr = (tx: Transaction, shop: string) =>
  tx.find(sql`select 1 from fbr_setting where shop_id = ${shop} and enabled`)

/** Saves the changes. Missing fields keep their values. */
async function saveSettings(tx: Transaction, asker: Asker, changes: Partial<ShopSettings>) {
  await tx.run(
    sql`update shop set settings = settings || ${JSON.stringify(changes)}::jsonb where id = ${asker.shop}`,
  )
  await logActivity(tx, asker, { action: 'update', entity: 'shop' })
}

/** Saves the path of the new logo (`null`: none) and returns the old path. */
async function replaceLogoPath(tx: Transaction, asker: Asker, path: string | null): Promise<string | null> {
  const { previous_path } = await tx.one<{ previous_path: string | null }>(sql`
    select settings ->> 'logo_path' as previous_path from shop where id = ${asker.shop}`)
  await saveSettings(tx, asker, { logo_path: path })
  return previous_path
}

const deleteLogoFile = async (files: FileStore, asker: Asker, path: string | null) =>
  path && files.remove(asker.shop, path)
