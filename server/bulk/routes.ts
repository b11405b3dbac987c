import { backup } from './backup.ts'
import { downloads } from './downloads.ts'
import { imports } from './imports.ts'
import { takingBack } from './take-back.ts'

export const bulkRoutes = [imports, takingBack, downloads, backup].flat()
