import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Refusal } from './http/refusal.ts'

/** The pictures of the shops: logos, ID cards, signatures. Each shop's lie in a folder of their own. */
export interface FileStore {
  /** Keeps a picture and answers the path by which it is asked for. Refuses what is no picture. */
  keepPicture(shop: string, bytes: Buffer): Promise<string>
  /** The file that one of these shops keeps at its path, or nothing. */
  find(shops: string[], path: string): Promise<{ type: string; bytes: Buffer } | undefined>
  /** The paths of all that the shop keeps. */
  list(shop: string): Promise<string[]>
  remove(shop: string, path: string): Promise<void>
  /** Removes what was kept before this moment and is not among these paths. */
  removeOthers(shop: string, paths: Set<string | null>, before: number): Promise<void>
}

export function createFileStore(folder: string): FileStore {
  const list = async (shop: string) =>
    ((await readdir(join(folder, shop)).catch(nothingIfMissing)) ?? []).filter(readType)
  return {
    async keepPicture(shop, bytes) {
      const ending = recognisePicture(bytes)
      if (!ending) throw new Refusal('no_picture')
      const path = `${randomBytes(16).toString('hex')}.${ending}`
      await mkdir(join(folder, shop), { recursive: true, mode: 0o700 })
      // On the disk before a record names it: shops have power cuts.
      const file = join(folder, shop, path)
      await writeFile(file, bytes, { flag: 'wx', mode: 0o600, flush: true }).catch(async (error) => {
        // Half a picture would stay, and take the last room on a full disk.
        await rm(file, { force: true })
        throw error
      })
      return path
    },
    async find(shops, path) {
      const type = readType(path)
      if (!type) return
      for (const shop of shops) {
        const bytes = await readFile(join(folder, shop, path)).catch(nothingIfMissing)
        if (bytes) return { type, bytes }
      }
    },
    list,
    async remove(shop, path) {
      if (readType(path)) await rm(join(folder, shop, path), { force: true })
    },
    async removeOthers(shop, paths, before) {
      for (const path of await list(shop)) {
        const file = join(folder, shop, path)
        const found = !paths.has(path) && (await stat(file).catch(nothingIfMissing))
        if (found && found.mtimeMs < before) await rm(file, { force: true })
      }
    },
  }
}

const types = { jpg: 'image/jpeg', png: 'image/png', webp: 'image/webp' } as const

/** The type of a path that we made ourselves. Any other, such as one that climbs out of the folder, has none. */
function readType(path: string) {
  const [, ending] = /^[0-9a-f]{32}\.(jpg|png|webp)$/.exec(path) ?? []
  return ending && types[ending as keyof typeof types]
}

/** The media type of a picture. Nothing, for what is none. */
export function pictureType(bytes: Buffer) {
  const ending = recognisePicture(bytes)
  return ending && types[ending]
}

/** Told by its first bytes: names and types that come with a file say what their sender likes. */
function recognisePicture(bytes: Buffer): keyof typeof types | undefined {
  const starts = bytes.toString('latin1', 0, 12)
  if (starts.startsWith('\xff\xd8\xff')) return 'jpg'
  if (starts.startsWith('\x89PNG\r\n\x1a\n')) return 'png'
  if (starts.startsWith('RIFF') && starts.endsWith('WEBP')) return 'webp'
}

const nothingIfMissing = (error: NodeJS.ErrnoException) => {
  if (error.code !== 'ENOENT') throw error
  return undefined
}
