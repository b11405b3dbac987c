/** `npm start`: the shop, with screens as new as its sources. */
import { buildClient } from './build-client.ts'

// Told to stop, npm ends the shell between itself and this process, and would leave the shop running on its own.
const shell = process.ppid
const watch = setInterval(() => {
  if (process.ppid === shell) return
  clearInterval(watch)
  process.kill(process.pid, 'SIGTERM')
}, 500).unref()

await buildClient()
await import('../server/main.ts')
