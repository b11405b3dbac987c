import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { expect, test } from 'vitest'

const { minVersion, satisfies } = createRequire(import.meta.url)('semver')

test('every package runs on the oldest Node of each line that this house promises to start on', () => {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'))
  const oldest = packages[''].engines.node.split('||').map((line: string) => minVersion(line))
  const askForMore = Object.entries<{ version: string; engines?: { node?: string } }>(packages)
    // Skip the packages for machines without a binary of their own.
    .filter(([path]) => !path.includes('wasm32'))
    .filter(([, { engines }]) => !oldest.every((node: string) => satisfies(node, engines?.node ?? '*')))
    .map(([path, { version, engines }]) => `${path} ${version}: ${engines!.node}`)
  expect(askForMore).toEqual([])
})
