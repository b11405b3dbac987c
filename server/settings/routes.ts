import type { FileStore } from '../core/files.ts'
import { stickerCodes } from './barcodes.ts'
import { storedFiles } from './files.ts'
import { messages } from './messages.ts'
import { printerTest } from './printer-test.ts'
import { shopSettings } from './shop.ts'

export const settingsRoutes = (files: FileStore) =>
  [shopSettings(files), stickerCodes, printerTest, storedFiles(files), messages].flat()
