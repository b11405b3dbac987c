import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { buildApp } from './app.ts'
import { startBackups } from './core/backups.ts'
import { type Database, sql } from './core/database/database.ts'
import { openDatabase } from './core/database/open-database.ts'
import {
  describeStartFailure,
  type Environment,
  readEnvironment,
  StartRefusal,
  version,
} from './core/environment.ts'
import { prepareShutdown } from './core/http/graceful-shutdown.ts'

/** Starts the server. If anything prevents it, prints one clear sentence and exits with an error code. */
async function start() {
  // Let Node free memory earlier. Otherwise a large report would need much more memory than necessary.
  setFlagsFromString('--heap-growing-percent=20')
  const environment = readEnvironment(process.env)
  await checkPort(environment)
  const database = await openDatabase(environment)
  if (environment.DATABASE_URL) await refuseLostKey(database, environment.DATA_DIR)
  const server = await buildApp(database, environment)
  const closeServer = prepareShutdown(server)
  await server.listen({ port: environment.PORT, host: environment.HOST })

  const stopBackups = startBackups(database, environment)

  let isStopping = false
  const stop = async () => {
    stopBackups()
    // Finish running requests before closing the database, so that confirmed data is saved.
    await closeServer()
    await database.close()
    process.exit(0)
  }
  // When the server is stopped, it may get several signals: from the terminal, npm and systemd. Handle all of them, because an
  // unhandled one would end the process before running requests are finished.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (!isStopping) void stop()
      isStopping = true
    })
  }

  const { port } = server.server.address() as { port: number }
  const url = environment.PUBLIC_URL ?? `http://localhost:${port}`
  const hasShop = await database.transaction((tx) => tx.find(sql`select 1 as yes from shop limit 1`))
  // For a new installation, print the link to the sign-up page: no other page links to it.
  const isNewInstallation = !hasShop && environment.OPEN_SIGNUP
  console.log(
    isNewInstallation
      ? `Veltora ${version} is open. Create your shop account: ${url}/signup`
      : `Veltora ${version} is open: ${url}`,
  )
}

/**
 * Refuses to start without the data folder that shops on a PostgreSQL server need beside it, for example because its disk isn't
 * connected. A new `secret.key` could decrypt none of their tokens for the tax authority.
 */
async function refuseLostKey(database: Database, folder: string) {
  if (['secret.key', 'files'].some((name) => existsSync(join(folder, name)))) return
  const hasToken = await database.transaction((tx) =>
    tx.find(sql`select 1 as yes from fbr_setting where sealed_token is not null limit 1`),
  )
  if (hasToken)
    throw new StartRefusal(
      `${folder} doesn't hold the pictures and the secret.key of these shops. Is its disk connected? Set DATA_DIR to their folder. If it is lost, create an empty folder "files" in ${folder}.`,
    )
}

/** Checks the port before the database is opened, so that a failed start changes nothing. */
async function checkPort({ PORT, HOST }: Environment) {
  const testServer = createServer().listen(PORT, HOST)
  await once(testServer, 'listening').catch(({ code }: NodeJS.ErrnoException) => {
    throw new StartRefusal(
      code === 'EADDRINUSE'
        ? `Port ${PORT} is taken, perhaps by a Veltora that already runs. Stop that program, or set PORT to another number.`
        : `This machine does not let Veltora listen on ${HOST}, port ${PORT} (${code}). Set HOST and PORT to others.`,
    )
  })
  await new Promise((closed) => testServer.close(closed))
}

start().catch((error) => {
  console.error(describeStartFailure(error))
  process.exit(1)
})
