import { once } from 'node:events'
import { createServer } from 'node:net'
import { setFlagsFromString } from 'node:v8'
import { buildApp } from './app.ts'
import { startBackups } from './core/backups.ts'
import { sql } from './core/database/database.ts'
import { openDatabase } from './core/database/open-database.ts'
import {
  describeFailure,
  type Environment,
  readEnvironment,
  StartRefusal,
  version,
} from './core/environment.ts'
import { prepareShutdown } from './core/http/graceful-shutdown.ts'

/** Starts the shop: environment, database, listen. Whatever forbids it is one clear sentence and a non-zero exit. */
async function start() {
  // Left to itself Node lets what long reports leave behind grow to four times what is in use, before it clears up.
  setFlagsFromString('--heap-growing-percent=20')
  const environment = readEnvironment(process.env)
  await checkAddress(environment)
  const database = await openDatabase(environment)
  const server = await buildApp(database, environment)
  const close = prepareShutdown(server)
  await server.listen({ port: environment.PORT, host: environment.HOST })

  const endBackups = startBackups(database, environment)

  let isStopping = false
  const stop = async () => {
    endBackups()
    // Requests under way are answered first, then the database closes: nothing that was promised is lost.
    await close()
    await database.close()
    process.exit(0)
  }
  // One stop may bring many signals, from the terminal, npm and systemd. One that nobody hears would kill in mid-work.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (!isStopping) void stop()
      isStopping = true
    })
  }

  const { port } = server.server.address() as { port: number }
  const address = environment.PUBLIC_URL ?? `http://localhost:${port}`
  const hasShop = await database.transaction((tx) => tx.find(sql`select 1 as yes from shop limit 1`))
  // No screen leads there: a shop opens its account once. The website would have him ask the provider for one.
  const isNew = !hasShop && environment.OPEN_SIGNUP
  console.log(
    isNew
      ? `Veltora ${version} is open. Create your shop account: ${address}/signup`
      : `Veltora ${version} is open: ${address}`,
  )
}

/** Asked before the data is opened: a start that can't end well leaves no new folder and no changed table behind. */
async function checkAddress({ PORT, HOST }: Environment) {
  const trial = createServer().listen(PORT, HOST)
  await once(trial, 'listening').catch(({ code }: NodeJS.ErrnoException) => {
    throw new StartRefusal(
      code === 'EADDRINUSE'
        ? `Port ${PORT} is taken, perhaps by a Veltora that already runs. Stop that program, or set PORT to another number.`
        : `This machine does not let Veltora listen on ${HOST}, port ${PORT} (${code}). Set HOST and PORT to others.`,
    )
  })
  await new Promise((closed) => trial.close(closed))
}

start().catch((error) => {
  console.error(describeFailure(error))
  process.exit(1)
})
