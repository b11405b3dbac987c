import { join } from 'node:path'
import multipart from '@fastify/multipart'
import Fastify, { type FastifyInstance } from 'fastify'
import { accessoryRoutes } from './accessories/routes.ts'
import { findLateWriteTimestamp } from './books/days.ts'
import { bulkRoutes } from './bulk/routes.ts'
import { loadBuiltInCatalogue } from './catalogue/built-in-catalogue.ts'
import { catalogue } from './catalogue/catalogue.ts'
import { controlRoutes } from './control/routes.ts'
import { scheduleDailyCleanup } from './core/daily-cleanup.ts'
import type { Database } from './core/database/database.ts'
import { documentFonts } from './core/documents/fonts.ts'
import type { Environment } from './core/environment.ts'
import { createFileStore, type FileStore } from './core/files.ts'
import { handleError, registerErrorHandlers } from './core/http/answers.ts'
import { registerCompression } from './core/http/compression.ts'
import { maxAnonymousBytes, registerEndpoints } from './core/http/gate.ts'
import { deleteOldAnswers } from './core/http/idempotency.ts'
import { registerSecurity } from './core/http/security-headers.ts'
import { createJobRunner, type JobRunner, type JobWorker } from './core/jobs.ts'
import { createMachineCheck } from './core/machine.ts'
import { createVaultKey } from './core/vault.ts'
import { moneyRoutes } from './money/routes.ts'
import { parties } from './parties/parties.ts'
import { repairRoutes } from './repairs/routes.ts'
import { assistant } from './reports/assistant/assistant.ts'
import { nightReport, nightReportWorker } from './reports/night-report.ts'
import { reportRoutes } from './reports/routes.ts'
import { scheduleDailyMessagesOfAllShops } from './settings/daily.ts'
import { settingsRoutes } from './settings/routes.ts'
import { createMessageWorkers, saveAvailableChannels } from './settings/sending.ts'
import { serveSite } from './site/files.ts'
import { siteRoutes } from './site/routes.ts'
import { deleteUnusedPictures } from './stock/id-check/pictures.ts'
import { stockRoutes } from './stock/routes.ts'
import { remindersWorker } from './trade/daily-reminders.ts'
import { saleReceipts } from './trade/paper/receipt.ts'
import { tradeRoutes } from './trade/routes.ts'
import { fbrWorker } from './trade/tax-authority/sending.ts'
import { taxAuthority } from './trade/tax-authority/tax-authority.ts'
import { userRoutes } from './users/routes.ts'
import { identify } from './users/sessions.ts'

declare module 'fastify' {
  interface FastifyInstance {
    jobs: JobRunner
    database: Database
  }
}

/** Builds the server for an open database: the routes of all subjects and the client's files. */
export async function buildApp(database: Database, environment: Environment): Promise<FastifyInstance> {
  const server = Fastify({
    // Trust only the last entry in the forwarding headers, which our proxy has added. Visitors can add others.
    trustProxy: environment.TRUST_PROXY && ((_address: string, hop: number) => hop === 0),
    // The URL that prints stickers for 500 phones is longer than Node's default limit for headers.
    http: { maxHeaderSize: 48 * 1024 },
    bodyLimit: maxAnonymousBytes,
    // Close the connection if a request doesn't arrive completely, for example because the phone has left the Wi-Fi.
    requestTimeout: 5 * 60_000,
    logger: { level: 'warn' },
    // The normal error handler doesn't get the errors of URLs that can't be parsed.
    frameworkErrors: handleError,
    return503OnClosing: false,
  })
  registerErrorHandlers(server)
  registerCompression(server)
  await registerSecurity(server)
  await serveSite(server, environment)
  await server.register(multipart)
  await loadBuiltInCatalogue(database)
  await createVaultKey(environment.DATA_DIR)
  const files = createFileStore(join(environment.DATA_DIR, 'files'))
  const { checkClockAndDisk, isClockRight } = await createMachineCheck(database, environment)
  const updateChannelsAndJobs = async () => {
    await saveAvailableChannels(database, environment)
    await scheduleDailyMessagesOfAllShops(database, isClockRight)
  }
  const services = {
    checkClockAndDisk,
    database,
    files,
    identify,
    findLateWriteTimestamp,
    checksAnswers: environment.CHECK_ANSWERS,
  }
  await updateChannelsAndJobs()
  registerEndpoints(server, services, listEndpoints(environment, files))

  const jobs = createJobRunner(database, jobWorkers(environment), (error, job) =>
    server.log.warn({ job }, String(error)),
  )
  server.decorate('jobs', jobs)
  server.decorate('database', database)
  let updateTimer: NodeJS.Timeout
  let stopCleanup: () => void
  server.addHook('onListen', async () => {
    jobs.start()
    updateTimer = setInterval(
      () => updateChannelsAndJobs().catch((error) => server.log.warn(error)),
      4 * 60_000,
    )
    stopCleanup = scheduleDailyCleanup(async () => {
      await deleteUnusedPictures(database, files)
      await deleteOldAnswers(database)
    })
  })
  server.addHook('onClose', async () => {
    clearInterval(updateTimer)
    stopCleanup?.()
    await jobs.stop()
  })
  return server
}

const jobWorkers = (environment: Environment): Record<string, JobWorker> => ({
  fbr: fbrWorker(environment),
  ...createMessageWorkers(environment),
  night_report: nightReportWorker,
  khata_reminders: remindersWorker,
})

/** The routes of all subjects. Each subject may only import those listed before it. */
export const listEndpoints = (environment: Environment, files: FileStore) =>
  [
    documentFonts,
    userRoutes(environment),
    parties,
    catalogue,
    settingsRoutes(files),
    moneyRoutes,
    accessoryRoutes,
    stockRoutes,
    tradeRoutes,
    saleReceipts(environment),
    taxAuthority(environment),
    repairRoutes(environment),
    reportRoutes,
    nightReport(environment),
    assistant(environment),
    bulkRoutes,
    controlRoutes,
    siteRoutes(environment),
  ].flat()
