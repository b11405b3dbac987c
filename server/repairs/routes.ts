import type { Environment } from '../core/environment.ts'
import { cancelling } from './cancel.ts'
import { changes } from './changes.ts'
import { closing } from './closing.ts'
import { intake } from './intake.ts'
import { labs } from './labs.ts'
import { labsReport } from './labs-report.ts'
import { papers } from './papers.ts'
import { publicStatus } from './public-status.ts'
import { reopening } from './reopen.ts'
import { repairs } from './repairs.ts'
import { repairReport } from './report.ts'
import { trips } from './trips.ts'

export const repairRoutes = (environment: Environment) =>
  [
    repairs(environment),
    intake,
    changes,
    closing,
    reopening,
    cancelling,
    trips,
    labs,
    papers(environment),
    repairReport,
    labsReport,
    publicStatus,
  ].flat()
