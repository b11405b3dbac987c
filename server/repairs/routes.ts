import type { Environment } from '../core/environment.ts'
import { bench } from './bench.ts'
import { cancelling } from './cancel.ts'
import { closing } from './closing.ts'
import { intake } from './intake.ts'
import { jobs } from './jobs.ts'
import { labs } from './labs.ts'
import { labsReport } from './labs-report.ts'
import { papers } from './papers.ts'
import { publicStatus } from './public-status.ts'
import { reopening } from './reopen.ts'
import { repairReport } from './report.ts'
import { trips } from './trips.ts'

export const repairRoutes = (environment: Environment) =>
  [
    jobs(environment),
    intake,
    bench,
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
