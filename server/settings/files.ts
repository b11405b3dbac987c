import { FileAnswer } from '../core/answers.ts'
import type { FileStore } from '../core/files.ts'
import { Refusal } from '../core/refusal.ts'
import { everyone, subject } from '../core/requests.ts'

export const storedFiles = (files: FileStore) =>
  subject((on) => {
    // The record that names the picture leaves the trace.
    const upload = { who: everyone, uploadMegabytes: 15, quiet: true, ownTransactions: true } as const
    on.post('/files', upload, async (_, { shop }, { file }) => ({
      path: await files.keepPicture(shop, file.bytes),
    }))

    on.get('/files/*', { who: everyone, ownTransactions: true }, async (_, { shop }, { '*': path }) => {
      const found = await files.find(shop, path)
      if (!found) throw new Refusal('not_found')
      return new FileAnswer(found.type, found.bytes)
    })

    // No reader of photographs is part of this server: the client then offers none.
    on.get('/ai/status', { who: everyone }, async () => ({ configured: false, used_today: 0, limit: 0 }))
  })
