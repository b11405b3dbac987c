import { type Database, joinSql, rawSql, type Sql, sql } from '../../core/database/database.ts'
import type { FileStore } from '../../core/files.ts'

const weekMs = 7 * 24 * 60 * 60_000

/** The columns that contain paths of pictures. Pictures that aren't in any of them are deleted after a week. */
export const pictureColumnsByTable = {
  shop: `array[settings ->> 'logo_path']`,
  id_check:
    'device_photos || array[cnic_front_path, cnic_back_path, seller_photo_path, thumb_path, declaration_path]',
}

/** SQL for all pictures that a record of these shops refers to. */
export const referencedPicturesSql = (shops: Sql) =>
  joinSql(
    Object.entries(pictureColumnsByTable).map(
      ([table, pathsSql]) => sql`
        select unnest(${rawSql(pathsSql)}) as path from ${rawSql(table)}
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
    // Search the records of all branches, because any branch can add pictures to the ID check of a phone.
    const usedPictures = await database.snapshot((tx) =>
      tx.list<{ path: string | null }>(
        referencedPicturesSql(
          sql`(select id from shop where business_id = (select business_id from shop where id = ${id}))`,
        ),
      ),
    )
    const usedPaths = new Set(usedPictures.map(({ path }) => path))
    await files.removeUnused(id, usedPaths, Date.now() - weekMs)
  }
}
