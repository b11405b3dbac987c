/*
 * Compares the Node.js range of each package in the lockfile with the lowest versions that this
 * project allows.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { expect, test } from 'vitest'

const { minVersion, satisfies } = createRequire(import.meta.url)('semver')

test('every package supports the oldest Node.js versions that package.json allows', () => {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'))
  // The entry with the empty key is the project itself. A range like '^20.19 || >=22.12' gives two
  // versions, 20.19.0 and 22.12.0, and a package must accept both.
  const oldest = packages[''].engines.node.split('||').map((line: string) => minVersion(line))
  const askForMore = Object.entries<{ version: string; engines?: { node?: string } }>(packages)
    // Skip the WebAssembly packages, which are only installed on machines without a native binary.
    .filter(([path]) => !path.includes('wasm32'))
    .filter(([, { engines }]) => !oldest.every((node: string) => satisfies(node, engines?.node ?? '*')))
    .map(([path, { version, engines }]) => `${path} ${version}: ${engines!.node}`)
  expect(askForMore).toEqual([])
})
