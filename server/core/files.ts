import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Refusal } from './http/refusal.ts'

/** Stores the shops' pictures: logos, identity cards, signatures. Each shop has its own folder. */
export interface FileStore {
  /** Saves a picture and returns its path. Refuses files that aren't pictures. */
  savePicture(shop: string, bytes: Buffer): Promise<string>
  /** Returns the file with this path from one of these shops, or undefined. */
  find(shops: string[], path: string): Promise<{ type: string; bytes: Buffer } | undefined>
  /** Returns the paths of all files of a shop. */
  list(shop: string): Promise<string[]>
  remove(shop: string, path: string): Promise<void>
  /** Deletes the files that were saved before a time and aren't in `usedPaths`. */
  removeUnused(shop: string, usedPaths: Set<string | null>, savedBefore: number): Promise<void>
}

export function createFileStore(folder: string): FileStore {
  const list = async (shop: string) =>
    ((await readdir(join(folder, shop)).catch(undefinedIfMissing)) ?? []).filter(findMediaType)
  return {
    async savePicture(shop, bytes) {
      const extension = detectPictureExtension(bytes)
      if (!extension) throw new Refusal('no_picture')
      const path = `${randomBytes(16).toString('hex')}.${extension}`
      await mkdir(join(folder, shop), { recursive: true, mode: 0o700 })
      // Write the file to the disk before a record refers to it, because shops have power cuts.
      const fullPath = join(folder, shop, path)
      await writeFile(fullPath, bytes, { flag: 'wx', mode: 0o600, flush: true }).catch(async (error) => {
        // Delete an incomplete file: it would use the last space on a full disk.
        await rm(fullPath, { force: true })
        throw error
      })
      return path
    },
    async find(shops, path) {
      const type = findMediaType(path)
      if (!type) return
      for (const shop of shops) {
        const bytes = await readFile(join(folder, shop, path)).catch(undefinedIfMissing)
        if (bytes) return { type, bytes }
      }
    },
    list,
    async remove(shop, path) {
      if (findMediaType(path)) await rm(join(folder, shop, path), { force: true })
    },
    async removeUnused(shop, usedPaths, savedBefore) {
      for (const path of await list(shop)) {
        const fullPath = join(folder, shop, path)
        const stats = !usedPaths.has(path) && (await stat(fullPath).catch(undefinedIfMissing))
        if (stats && stats.mtimeMs < savedBefore) await rm(fullPath, { force: true })
      }
    },
  }
}

const mediaTypes = { jpg: 'image/jpeg', png: 'image/png', webp: 'image/webp' } as const

/**
 * Returns a file's type from its path. Returns undefined for a path that this server hasn't generated, because it could lead out
 * of the folder.
 */
function findMediaType(path: string) {
  const [, extension] = /^[0-9a-f]{32}\.(jpg|png|webp)$/.exec(path) ?? []
  return extension && mediaTypes[extension as keyof typeof mediaTypes]
}

/** Returns the media type of a picture, or undefined if the file isn't one. */
export function detectPictureType(bytes: Buffer) {
  const extension = detectPictureExtension(bytes)
  return extension && mediaTypes[extension]
}

/** Recognizes a picture by its first bytes. The name and type that come with a file can be wrong. */
function detectPictureExtension(bytes: Buffer): keyof typeof mediaTypes | undefined {
  const firstBytes = bytes.toString('latin1', 0, 12)
  if (firstBytes.startsWith('\xff\xd8\xff')) return 'jpg'
  if (firstBytes.startsWith('\x89PNG\r\n\x1a\n')) return 'png'
  if (firstBytes.startsWith('RIFF') && firstBytes.endsWith('WEBP')) return 'webp'
}

const undefinedIfMissing = (error: NodeJS.ErrnoException) => {
  if (error.code !== 'ENOENT') throw error
  return undefined
}
