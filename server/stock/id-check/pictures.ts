import { type Database, joinSql, rawSql, type Sql, sql } from '../../core/database/database.ts'
import type { FileStore } from '../../core/files.ts'
import { paperDays } from '../intake.ts'

const hour = 60 * 60_000

const ofCheck = ['cnic_front_path', 'cnic_back_path', 'seller_photo_path', 'thumb_path', 'declaration_path']

/**
 * Where a column holds pictures, as a list of paths. What none of these names is deleted after a week: a test fails until a new
 * column stands here.
 */
export const picturesIn = {
  shop: `array[settings ->> 'logo_path']`,
  id_check: `device_photos || array[${ofCheck.join(', ')}]`,
}

/** Every picture that a record of these shops names. */
export const namedPictures = (shops: Sql) =>
  joinSql(
    Object.entries(picturesIn).map(
      ([table, paths]) => sql`
        select unnest(${rawSql(paths)}) as path from ${rawSql(table)}
        where ${rawSql(table === 'shop' ? 'id' : 'shop_id')} in ${shops}`,
    ),
    ' union ',
  )

/**
 * Photos of identity cards are nobody's to keep without a reason. Removes every shop's pictures that no record names, such as
 * those of an emptied check, and those of a cancelled purchase. Each a week later: the form that will name one may wait for its
 * connection over the holidays, and a purchase that was deleted by mistake is entered again.
 */
export async function clearPictures(database: Database, files: FileStore) {
  const shops = await database.snapshot((tx) => tx.list<{ id: string }>(sql`select id from shop`))
  for (const { id } of shops) {
    const named = await database.transaction(async (tx) => {
      // A corrected purchase is cancelled with the bill that took its place.
      await tx.run(sql`
        with recursive cancelled as (
          select id, replaces_id from purchase bill
          where shop_id = ${id} and voided_at <= now() - ${paperDays} * interval '1 day'
            and not exists (select from purchase next where next.shop_id = bill.shop_id and next.replaces_id = bill.id)
          union all
          select bill.id, bill.replaces_id from cancelled join purchase bill on bill.shop_id = ${id} and bill.id = cancelled.replaces_id
        )
        update id_check set device_photos = '{}', ${rawSql(ofCheck.map((column) => `${column} = null`).join(', '))}
        where shop_id = ${id} and (device_id, round) in (
          select device_id, seq from device_event join cancelled on document_id = cancelled.id where shop_id = ${id}
        ) and array_remove(${rawSql(picturesIn.id_check)}, null) <> '{}'`)
      // A branch adds its pictures to the check of the shop that bought the phone.
      return tx.list<{ path: string | null }>(
        namedPictures(
          sql`(select id from shop where business_id = (select business_id from shop where id = ${id}))`,
        ),
      )
    })
    const kept = new Set(named.map(({ path }) => path))
    await files.removeOthers(id, kept, Date.now() - paperDays * 24 * hour)
  }
}
