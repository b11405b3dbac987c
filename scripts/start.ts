/** `npm start`: builds the screens if their sources have changed, and starts the server. */
import { buildClient } from './build-client.ts'

// When npm is stopped, it ends only the shell that started this process. The process then gets another parent, and stops the
// server.
const shellPid = process.ppid
const watch = setInterval(() => {
  if (process.ppid === shellPid) return
  clearInterval(watch)
  process.kill(process.pid, 'SIGTERM')
}, 500).unref()

await buildClient()
await import('../server/main.ts')
