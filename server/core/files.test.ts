import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createFileStore } from './files.ts'

test('a picture that couldn’t be saved on a full disk leaves no partial file', async () => {
  const folder = await fs.mkdtemp(join(tmpdir(), 'veltora-files-'))
  const store = createFileStore(folder)
  const picture = Buffer.from('\xff\xd8\xff picture', 'latin1')
  const write = fs.writeFile
  const full = vi.spyOn(fs, 'writeFile').mockImplementation(async (path, content) => {
    await write(path, (content as Buffer).subarray(0, 5))
    throw Object.assign(new Error('No room'), { code: 'ENOSPC' })
  })
  syncBuiltinESMExports()
  await expect(store.savePicture('shop', picture)).rejects.toThrow('No room')
  expect(await store.list('shop')).toEqual([])

  full.mockRestore()
  syncBuiltinESMExports()
  await store.savePicture('shop', picture)
  expect(await store.list('shop')).toHaveLength(1)
  await fs.rm(folder, { recursive: true })
})
