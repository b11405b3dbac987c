import multipart from '@fastify/multipart'
import Fastify, { type FastifyInstance } from 'fastify'
import type { Database } from './core/database.ts'
import { answerFailures, openGate } from './core/gate.ts'
import type { Settings } from './core/settings.ts'
import { me } from './people/me.ts'
import { identify } from './people/sign-ins.ts'

/** The whole server over an open database: every subject behind the one gate, and the client's files. */
export async function buildApp(database: Database, settings: Settings): Promise<FastifyInstance> {
  const server = Fastify({
    // Only the proxy in front is believed: a visitor can write whatever he likes into the same headers.
    trustProxy: settings.TRUST_PROXY && ((_address: string, hop: number) => hop === 0),
    bodyLimit: 2 * 1024 * 1024,
    logger: { level: 'warn' },
  })
  answerFailures(server)
  await server.register(multipart)
  openGate(server, database, identify, [...me])
  return server
}
