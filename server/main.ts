import { once } from 'node:events'
import { createServer } from 'node:net'
import { buildApp } from './app.ts'
import { sql } from './core/database.ts'
import { openDatabase } from './core/open-database.ts'
import { readSettings, type Settings, StartRefusal } from './core/settings.ts'

/** Starts the shop: settings, database, listen. Whatever forbids it is one clear sentence and a non-zero exit. */
async function start() {
  const settings = readSettings(process.env)
  await checkAddress(settings)
  const database = await openDatabase(settings)
  const server = await buildApp(database, settings)
  await server.listen({ port: settings.PORT, host: settings.HOST })

  const stop = async () => {
    // Requests under way are answered first, then the database closes: nothing that was promised is lost.
    const answered = server.close()
    // Browsers would hold their connections for another minute after the last answer.
    setInterval(() => server.server.closeIdleConnections(), 100)
    await answered
    await database.close()
    process.exit(0)
  }
  // One stop may bring several signals: the terminal's, and that of a script which sees the shell go.
  let isStopping = false
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.once(signal, () => {
      if (!isStopping) void stop()
      isStopping = true
    })
  }

  const { port } = server.server.address() as { port: number }
  const address = settings.PUBLIC_URL ?? `http://localhost:${port}`
  console.log(`Veltora is open: ${address}`)
  const hasShop = await database.transaction((tx) => tx.find(sql`select 1 as yes from shop limit 1`))
  // No screen leads there: a shop opens its account once.
  if (!hasShop && settings.OPEN_SIGNUP) console.log(`Create your shop account: ${address}/signup`)
}

/** Asked before the data is opened: a start that can't end well leaves no new folder and no changed table behind. */
async function checkAddress({ PORT, HOST }: Settings) {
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
  console.error(error instanceof StartRefusal ? error.message : error)
  process.exit(1)
})
