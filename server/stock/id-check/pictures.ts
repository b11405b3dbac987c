import { type Database, sql } from '../../core/database/database.ts'
import type { FileStore } from '../../core/files.ts'
import { paperDays, wasDeletedLately } from '../intake.ts'

const hour = 60 * 60_000

/**
 * Photos of identity cards are nobody's to keep without a reason. Removes every shop's pictures that no record names, such as
 * those of an emptied check, and those of a cancelled purchase. Each a week later: the form that will name one may wait for its
 * connection over the holidays, and a purchase that was deleted by mistake is entered again.
 */
export async function clearPictures(database: Database, files: FileStore) {
  const shops = await database.snapshot((tx) => tx.list<{ id: string }>(sql`select id from shop`))
  for (const { id } of shops) {
    const named = await database.transaction(async (tx) => {
      await tx.run(sql`
        update id_check set cnic_front_path = null, cnic_back_path = null, seller_photo_path = null, thumb_path = null,
          declaration_path = null, device_photos = '{}'
        where shop_id = ${id} and (shop_id, device_id, round) in (
          select shop_id, device_id, round from device_event event
          where shop_id = ${id} and type = 'purchased' and reversed and not ${wasDeletedLately('event')}
        ) and coalesce(cnic_front_path, cnic_back_path, seller_photo_path, thumb_path, declaration_path, device_photos[1]) is not null`)
      return tx.list<{ path: string }>(sql`
        select settings ->> 'logo_path' as path from shop where id = ${id}
        union
        select unnest(device_photos || array[cnic_front_path, cnic_back_path, seller_photo_path, thumb_path, declaration_path])
        from id_check where shop_id = ${id}`)
    })
    const kept = new Set(named.map(({ path }) => path))
    await files.removeOthers(id, kept, Date.now() - paperDays * 24 * hour)
  }
}
