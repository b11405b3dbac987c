import type { FileStore } from '../core/files.ts'
import { FileAnswer } from '../core/http/answers.ts'
import { Refusal } from '../core/http/refusal.ts'
import { defineRoutes, shopStaff } from '../core/http/requests.ts'
import { listShopIds } from '../users/businesses.ts'

export const storedFiles = (files: FileStore) =>
  defineRoutes((on) => {
    // `unlogged`: the upload is not logged, but the record that uses the picture is.
    const uploadRoute = {
      who: shopStaff,
      uploadMegabytes: 15,
      unlogged: true,
      ownTransactions: true,
    } as const
    on.post('/files', uploadRoute, async (_, { shop }, { file }) => ({
      path: await files.savePicture(shop, file.bytes),
    }))

    // Search the other branches, too. After a phone was sent to another branch, the pictures of its ID check are still in the
    // first one. The path is random, so only users who may read the ID check know it.
    on.get('/files/*', { who: shopStaff, ownTransactions: true }, async (database, asker, { '*': path }) => {
      const picture =
        (await files.find([asker.shop], path)) ??
        (await files.find(await database.snapshot((tx) => listShopIds(tx, asker)), path))
      if (!picture) throw new Refusal('not_found')
      return new FileAnswer(picture.type, picture.bytes)
    })
  })
