import { type Database, joinSql, rawSql, type Sql, sql } from '../../core/database/database.ts'
import type { FileStore } from '../../core/files.ts'
import { idCheckRetentionDays } from '../intake.ts'

const hour = 60 * 60_000

const idCheckPictureColumns = [
  'cnic_front_path',
  'cnic_back_path',
  'seller_photo_path',
  'thumb_path',
  'declaration_path',
]

/** The columns that contain paths of pictures. Pictures that aren't in any of them are deleted after a week. */
export const pictureColumnsByTable = {
  shop: `array[settings ->> 'logo_path']`,
  id_check: `device_photos || array[${idCheckPictureColumns.join(', ')}]`,
}

/** SQL for all pictures that a record of these shops refers to. */
export const referencedPictures = (shops: Sql) =>
  joinSql(
    Object.entries(pictureColumnsByTable).map(
      ([table, paths]) => sql`
        select unnest(${rawSql(paths)}) as path from ${rawSql(table)}
        where ${rawSql(table === 'shop' ? 'id' : 'shop_id')} in ${shops}`,
    ),
    ' union ',
  )

/**
 * Deletes pictures that no record needs any more: photos of identity cards may not be kept without a reason. Waits a week,
 * because an offline device may still send the record of a new picture.
 */
export async function deleteUnusedPictures(database: Database, files: FileStore) {
  const shops = await database.snapshot((tx) => tx.list<{ id: string }>(sql`select id from shop`))
  for (const { id } of shops) {
    const usedPictures = await database.transaction(async (tx) => {
      // If an edited purchase was cancelled, its older versions count as cancelled, too.
      await tx.run(sql`
        with recursive cancelled as (
          select id, replaces_id from purchase bill
          where shop_id = ${id} and voided_at <= now() - ${idCheckRetentionDays} * interval '1 day'
            and not exists (select from purchase next where next.shop_id = bill.shop_id and next.replaces_id = bill.id)
          union all
          select bill.id, bill.replaces_id from cancelled join purchase bill on bill.shop_id = ${id} and bill.id = cancelled.replaces_id
        )
        update id_check set device_photos = '{}', ${rawSql(idCheckPictureColumns.map((column) => `${column} = null`).join(', '))}
        where shop_id = ${id} and (device_id, round) in (
          select device_id, seq from device_event join cancelled on document_id = cancelled.id where shop_id = ${id}
        ) and array_remove(${rawSql(pictureColumnsByTable.id_check)}, null) <> '{}'`)
      // Search the records of all branches, because any branch can add pictures to the ID check of a phone.
      return tx.list<{ path: string | null }>(
        referencedPictures(
          sql`(select id from shop where business_id = (select business_id from shop where id = ${id}))`,
        ),
      )
    })
    const usedPaths = new Set(usedPictures.map(({ path }) => path))
    await files.removeUnused(id, usedPaths, Date.now() - idCheckRetentionDays * 24 * hour)
  }
}
