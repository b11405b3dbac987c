import { backup } from './backup.ts'
import { downloads } from './downloads.ts'
import { imports } from './imports.ts'
import { undoImport } from './undo-import.ts'

export const bulkRoutes = [imports, undoImport, downloads, backup].flat()
