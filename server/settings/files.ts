import type { FileStore } from '../core/files.ts'
import { FileAnswer } from '../core/http/answers.ts'
import { Refusal } from '../core/http/refusal.ts'
import { shopStaff, subject } from '../core/http/requests.ts'

export const storedFiles = (files: FileStore) =>
  subject((on) => {
    // The record that names the picture leaves the trace.
    const upload = { who: shopStaff, uploadMegabytes: 15, quiet: true, ownTransactions: true } as const
    on.post('/files', upload, async (_, { shop }, { file }) => ({
      path: await files.keepPicture(shop, file.bytes),
    }))

    on.get('/files/*', { who: shopStaff, ownTransactions: true }, async (_, { shop }, { '*': path }) => {
      const found = await files.find(shop, path)
      if (!found) throw new Refusal('not_found')
      return new FileAnswer(found.type, found.bytes)
    })
  })
