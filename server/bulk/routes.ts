import { backup } from './backup.ts'
import { downloads } from './downloads.ts'
import { imports } from './imports.ts'

export const bulkRoutes = [imports, downloads, backup].flat()
