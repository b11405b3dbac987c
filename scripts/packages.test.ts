import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { expect, test } from 'vitest'

const { minVersion, satisfies } = createRequire(import.meta.url)('semver')

test('every package runs on the oldest Node that this house promises to start on', () => {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'))
  const oldest = minVersion(packages[''].engines.node)
  const askForMore = Object.entries<{ version: string; engines?: { node?: string } }>(packages)
    .filter(([, { engines }]) => !satisfies(oldest, engines?.node ?? '*'))
    .map(([path, { version, engines }]) => `${path} ${version}: ${engines!.node}`)
  expect(askForMore).toEqual([])
})
