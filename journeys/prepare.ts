import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { buildClient } from '../scripts/build-client.ts'
import { buildApp } from '../server/app.ts'
import { openDatabase } from '../server/core/database/open-database.ts'
import { readEnvironment } from '../server/core/environment.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    /** The data folder of a server without any shop. */
    emptyData: string
  }
}

/** Runs once for all journeys: builds the client, and starts a server once to create the data folder that each test copies. */
export default async function prepare(project: TestProject) {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-empty-'))
  const settings = readEnvironment({ DATA_DIR: folder })
  const [database] = await Promise.all([openDatabase(settings), buildClient()])
  await (await buildApp(database, settings)).close()
  await database.close()
  project.provide('emptyData', folder)
  return () => rm(folder, { recursive: true, force: true })
}
