import { createReadStream, existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import files from '@fastify/static'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { Environment } from './core/environment.ts'

const clientFolder = join(import.meta.dirname, '..', 'dist')

/** Serves the built client: its files, and `index.html` for all URLs of pages. */
export async function serveClient(
  server: FastifyInstance,
  folder = clientFolder,
  completeHtml: (html: string, path: string) => string = (html) => html,
) {
  // Serve nothing if the client wasn't built: during development, Vite serves it.
  if (!existsSync(join(folder, 'index.html'))) return

  await server.register(files, { root: folder, serve: false, preCompressed: true, cacheControl: false })
  const filePaths = new Set(
    readdirSync(folder, { recursive: true }).map((name) => `/${String(name).replaceAll('\\', '/')}`),
  )
  const html = readFileSync(join(folder, 'index.html'), 'utf8')
  // During an update, a browser may already have the new `index.html` while this older server still runs. So find files that were
  // added after the start, too.
  const isNewerAsset = (path: string) => /^\/assets\/[\w.-]+\w$/.test(path) && existsSync(join(folder, path))

  const serveFileOrPage = async (request: FastifyRequest, reply: FastifyReply) => {
    const [path = '/'] = request.url.split('?')
    const isFile =
      (filePaths.has(path) && path.includes('.') && !path.endsWith('.html')) || isNewerAsset(path)
    // Missing files must return 404, not `index.html`.
    if (!isFile && /^\/(api|assets|landing)\/|\.(png|jpg|webp|svg|ico)$/.test(path))
      return reply.callNotFound()
    reply.header('cache-control', cacheControl(path, isFile))
    return isFile
      ? reply.sendFile(path)
      : reply.type('text/html; charset=utf-8').send(completeHtml(html, path))
  }
  server.get('/*', { config: { rateLimit: false } }, serveFileOrPage)
}

/** The path at which the provider can place an Android app. */
export const androidAppPath = ({ DATA_DIR }: Pick<Environment, 'DATA_DIR'>) => join(DATA_DIR, 'app.apk')

export function serveAndroidApp(server: FastifyInstance, environment: Pick<Environment, 'DATA_DIR'>) {
  server.get('/app.apk', (_, reply) => {
    const app = statSync(androidAppPath(environment), { throwIfNoEntry: false })
    if (!app?.isFile()) return reply.callNotFound()
    return reply
      .type('application/vnd.android.package-archive')
      .headers({
        'content-length': app.size,
        'content-disposition': 'attachment; filename="veltora.apk"',
        'cache-control': 'no-cache',
      })
      .send(createReadStream(androidAppPath(environment)))
  })
}

function cacheControl(path: string, isFile: boolean): string {
  // Let browsers cache these files for a year: their names contain a hash of their content.
  if (path.startsWith('/assets/')) return 'public, max-age=31536000, immutable'
  // Let browsers cache pictures for a day: they request the icon for every page, and pictures seldom change.
  if (isFile && /\.(svg|js|png|jpg|webp|webm)$/.test(path)) return 'public, max-age=86400'
  return 'no-cache'
}
