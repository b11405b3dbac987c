import { buildApp } from './app.ts'
import { openDatabase } from './core/open-database.ts'
import { readSettings, StartRefusal } from './core/settings.ts'

/** Starts the shop: settings, database, listen. Whatever forbids it is one clear sentence and a non-zero exit. */
async function start() {
  const settings = readSettings(process.env)
  const database = await openDatabase(settings)
  const server = await buildApp(database, settings)
  try {
    await server.listen({ port: settings.PORT, host: settings.HOST })
  } catch (error) {
    await database.close()
    const { code } = error as NodeJS.ErrnoException
    if (code === 'EADDRINUSE')
      throw new StartRefusal(
        `Port ${settings.PORT} is taken by another program. Stop it, or set PORT to another number.`,
      )
    throw error
  }
  const stop = async () => {
    // Requests under way are answered first, then the database closes: nothing that was promised is lost.
    await server.close()
    await database.close()
    process.exit(0)
  }
  process.once('SIGINT', stop)
  process.once('SIGTERM', stop)

  const { port } = server.server.address() as { port: number }
  console.log(`Veltora is open: http://localhost:${port}`)
}

start().catch((error) => {
  console.error(error instanceof StartRefusal ? error.message : error)
  process.exit(1)
})
