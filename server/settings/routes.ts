import type { FileStore } from '../core/files.ts'
import { storedFiles } from './files.ts'
import { messages } from './messages.ts'
import { shopSettings } from './shop.ts'

export const settingsRoutes = (files: FileStore) => [shopSettings(files), storedFiles(files), messages].flat()
